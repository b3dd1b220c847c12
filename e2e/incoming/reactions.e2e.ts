import type { Program } from '../support/program';
import { seeded, startSignedIn } from '../support/signed-in';
import { bubble, open } from './screen';

const { ana, ben } = seeded;

test(
  'react, react again with the same emoji, restart: shown, gone, still gone, on both desktops',
  { timeout: 300_000 },
  async () => {
    const { backend, desktop: first } = await startSignedIn({ backend: { manner: 'receives' } });
    const { desktop: second } = await startSignedIn({ backend });
    const onBoth = <Result>(look: (desktop: Program) => Promise<Result>) => Promise.all([first, second].map(look));
    const [{ messageId }] = await backend.control.write({ from: ben, to: ana, text: 'Good news' });
    const chip = (desktop: Program) => bubble(desktop, messageId).locator('.vm-reaction[aria-pressed]');
    const isMine = (desktop: Program) => chip(desktop).getAttribute('aria-pressed');

    await backend.control.react({ person: ben, messageId, emoji: '👍' });
    await onBoth((desktop) => open(desktop, ben));
    await expect.poll(() => onBoth(isMine)).toEqual(['false', 'false']);

    await chip(first).click();
    await expect.poll(() => onBoth(isMine)).toEqual(['true', 'true']);
    expect(await onBoth((desktop) => chip(desktop).textContent())).toEqual([
      expect.stringContaining('2'),
      expect.stringContaining('2'),
    ]);

    const selectAll = (message: Element) => (getSelection()?.selectAllChildren(message), String(getSelection()));
    expect(await bubble(first, messageId).evaluate(selectAll), 'as it is copied').toMatch(/Good news\s*$/);

    await chip(second).click();
    await expect.poll(() => onBoth(isMine)).toEqual(['false', 'false']);

    await onBoth((desktop) => desktop.restart());
    await onBoth((desktop) => open(desktop, ben));
    expect(await onBoth(isMine)).toEqual(['false', 'false']);
    expect(await onBoth((desktop) => desktop.pageErrors())).toEqual([[], []]);
  },
);
