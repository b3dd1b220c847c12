/*
 * Signs Ana and Cleo in on two desktops of one back end and follows Cleo's device through Ana's
 * stored "users" rows: it has to appear there before the first message and be gone before the last
 * ones.
 */
import { storedRows } from '../relay/observations';
import { Column } from '../support/column';
import { send } from '../support/composer';
import { seeded, startSignedIn } from '../support/signed-in';
import { logOut, row, welcomeShown } from './screens';

test("a contact's new desktop reads the next message, and gets no copy once it has logged out", async () => {
  const { backend, page: ana } = await startSignedIn({ backend: { manner: 'receives' } });
  const { control } = backend;
  await Column.open(ana, seeded.cleo);
  const { page: cleo } = await startSignedIn({ backend, person: seeded.cleo });
  // Ana's desktop signed in first, so the second entry is Cleo's.
  const [, { userId: cleosDesktop }] = await control.desktops();
  const devicesKnownToAna = async () => (await storedRows<{ id: string }>(ana, 'users')).map(({ id }) => id);

  await expect.poll(devicesKnownToAna).toContain(cleosDesktop);
  await send(ana, 'For the new desktop');
  await row(cleo, 'Ana Ruiz').getByText('For the new desktop').waitFor();

  await logOut(cleo, 'This Device');
  await welcomeShown(cleo);
  await expect.poll(devicesKnownToAna).not.toContain(cleosDesktop);
  // Publications of the first message would otherwise still be in the log and spoil the empty list
  // expected at the end.
  await control.clearLog();
  await send(ana, 'For the phone alone', 'And one more');
  // The later message is awaited because an empty inbox proves nothing until both have been sent.
  await expect
    .poll(async () => (await control.received({ person: seeded.cleo })).map(({ msg }) => msg))
    .toContain('And one more');
  expect(await control.publications(`${cleosDesktop}/inbox`)).toEqual([]);
});
