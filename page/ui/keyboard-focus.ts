import { DOCUMENT, Injectable, inject } from '@angular/core';

const TEXT_FIELD = 'input, textarea, [contenteditable="true"]';
/** What does its work when it is pressed. */
const CONTROL = 'button, label, [type="checkbox"], [type="radio"], [role="button"], [role="link"]';
const PAUSE_MS = 1000;

/**
 * Where the keyboard may go by itself. Whatever opens, closes or appears asks here before it takes the keyboard without
 * having been pressed, since words belong only where they were begun. When somebody else takes a text field away under the
 * person's hands (a chat is deleted, a thread's root goes), the rest of the sentence reaches nobody until they press elsewhere.
 */
@Injectable({ providedIn: 'root' })
export class KeyboardFocus {
  private readonly document = inject(DOCUMENT);
  /** The text field that the person's last press went to. */
  private field: Element | null = null;
  /** On a clock that nobody can set. */
  private wroteAt = -Infinity;

  constructor() {
    for (const type of ['pointerdown', 'click', 'keydown'])
      this.document.addEventListener(type, (event) => this.follow(event), { capture: true, passive: true });
    window.addEventListener('blur', () => this.release());
    this.document.addEventListener('mousedown', (event) => keepFromControls(event));
  }

  mayMove(): boolean {
    return !this.field || this.field.isConnected;
  }

  isWritingIn(element: Element): boolean {
    return element.contains(this.field);
  }

  /** Settles once the person has paused in their writing. A dialog that comes by itself would take their next letters. */
  async pause(): Promise<void> {
    while (performance.now() - this.wroteAt < PAUSE_MS) await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }

  /** The person has given a command, so the keyboard may follow it. */
  release(): void {
    this.field = null;
    this.wroteAt = -Infinity;
  }

  private follow(event: Event): void {
    const isKey = event instanceof KeyboardEvent;
    if (isKey && endsWriting(event)) return this.release();
    // Who writes on after the field has gone presses keys on the page itself.
    if (isKey && event.target === this.document.body) return;
    this.field = event.target instanceof Element ? event.target.closest(TEXT_FIELD) : null;
    if (isKey && this.field) this.wroteAt = performance.now();
  }
}

/**
 * The mouse presses a control, and the keyboard stays in the text where one writes: there the next blank would press the
 * control again. A press on anything else may begin a selection, and one on a link may drag it away.
 */
function keepFromControls(event: MouseEvent): void {
  const target = event.target instanceof Element && event.target.closest(`${CONTROL}, ${TEXT_FIELD}, a`);
  if (target && target.matches(CONTROL)) event.preventDefault();
}

/** In a field of one line Enter is the end; in the others it goes on, or sends. */
function endsWriting({ key, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
  const endsWithEnter = ctrlKey || metaKey || target instanceof HTMLInputElement;
  return key === 'Escape' || key === 'Tab' || (key === 'Enter' && endsWithEnter);
}
