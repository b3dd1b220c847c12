/*
 * Drives one EditableText through its buttons in a single run where each step builds on the last:
 * an edit left untouched, two that are saved, then both texts handed back as refused.
 */
import { TestBed } from '@angular/core/testing';
import { EditableText } from './editable-text';

test('saves what the person has changed, and only the latest of that comes back when it is refused', async () => {
  const fixture = TestBed.createComponent(EditableText);
  const { componentRef, componentInstance: text } = fixture;
  const element = fixture.nativeElement as HTMLElement;
  const set = async (inputs: object) => {
    for (const [name, value] of Object.entries(inputs)) componentRef.setInput(name, value);
    await fixture.whenStable();
  };
  const field = () => element.querySelector('textarea');
  const press = async (label: string) => {
    element.querySelector<HTMLElement>(`[aria-label="${label}"]`)!.click();
    await fixture.whenStable();
  };
  const save = async (typed?: string) => {
    if (typed) Object.assign(field()!, { value: typed }).dispatchEvent(new Event('input'));
    await press('Save notice');
  };
  const saved: string[] = [];
  text.changed.subscribe((value) => saved.push(value));
  await set({ label: 'Notice', value: 'Old', maxLength: 99, isFreeText: true });

  await press('Edit notice');
  // The edit began with "Old", so saving it untouched emits nothing, though the value differs from
  // it by now.
  await set({ value: 'From another device' });
  await save();
  for (const typed of ['One', 'Two']) {
    await press('Edit notice');
    await save(typed);
  }
  // "Two" was saved after it, so the field stays closed.
  text.giveBack('One');
  await fixture.whenStable();
  expect(field()).toBeNull();
  text.giveBack('Two');
  await fixture.whenStable();
  // A text given back has no original to equal, so it is emitted again without any typing.
  await save();
  expect(saved).toEqual(['One', 'Two', 'Two']);
});
