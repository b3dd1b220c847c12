import { Column } from '../support/column';
import { send } from '../support/composer';
import { seeded, startSignedIn } from '../support/signed-in';
import { logOut, row, welcomeShown } from './screens';

test("a contact's new desktop reads the next message, and gets no copy once it has logged out", async () => {
  const { backend, page: ana } = await startSignedIn({ backend: { manner: 'receives' } });
  const { control } = backend;
  await Column.open(ana, seeded.cleo);
  const { page: cleo } = await startSignedIn({ backend, person: seeded.cleo });
  const [anasDesktop, cleosDesktop] = (await control.desktops()).map(({ userId }) => userId);
  const anaLearnt = (status: number) =>
    vi.waitUntil(
      async () =>
        (await control.requests(cleosDesktop)).some((request) => request.userId === anasDesktop && request.status === status),
      90_000,
    );

  await anaLearnt(200);
  await send(ana, 'For the new desktop');
  await row(cleo, 'Ana Ruiz').getByText('For the new desktop').waitFor();

  await logOut(cleo, 'This Device');
  await welcomeShown(cleo);
  await anaLearnt(404);
  await control.clearLog();
  await send(ana, 'For the phone alone', 'And one more');
  await expect
    .poll(async () => (await control.received({ person: seeded.cleo })).map(({ msg }) => msg))
    .toContain('And one more');
  expect(await control.publications(`${cleosDesktop}/inbox`)).toEqual([]);
});
