/** Dragging messages with the real pointer. */
import type { Locator } from 'playwright-core';

const FACE = '.vm-bubble, .attachment-rail__item';

/** Takes a message's row or tile by its handle and moves it a little. The button stays down. */
export async function pickUp(row: Locator): Promise<void> {
  const page = row.page();
  // The handle is there while the pointer is on the row, and a row that has just come may still move away from it.
  const reach = async () => {
    await row.locator(FACE).hover();
    await row.locator('.drag-forward-handle').hover({ timeout: 2000 });
  };
  await vi.waitFor(reach, { timeout: 30_000 });
  await page.mouse.down();
  await moveTo(row.locator(FACE));
  await page.locator('app-drag-preview').waitFor();
}

export async function moveTo(target: Locator): Promise<void> {
  await target.waitFor();
  const { x, y, width, height } = (await target.boundingBox())!;
  await target.page().mouse.move(x + width / 2, y + height / 2, { steps: 3 });
}

/** The last stop is the target; those before it are passed on the way. */
export async function drag(row: Locator, ...stops: Locator[]): Promise<void> {
  await pickUp(row);
  for (const stop of stops) await moveTo(stop);
  await row.page().mouse.up();
}

/** What arrives meanwhile moves the row away from under the mouse, and its checkbox goes. */
export async function tick(row: Locator, { asRange = false } = {}): Promise<void> {
  const [checkbox, timeout] = [row.getByRole('checkbox'), 2000];
  const click = async () => {
    await row.locator(FACE).hover();
    // On a busy machine a click can be told to have failed that has ticked it, and another would untick it.
    if (!(await checkbox.isChecked({ timeout }))) await checkbox.click({ modifiers: asRange ? ['Shift'] : [], timeout });
  };
  await expect
    .poll(() =>
      click().then(
        () => true,
        () => false,
      ),
    )
    .toBe(true);
}
