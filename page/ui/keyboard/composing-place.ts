import { debounceTime, fromEvent, tap } from 'rxjs';
import type { FocusTarget } from './keyboard-owner';

/** Missing in the types, and in some browsers. */
declare const EditContext: new () => EventTarget & { readonly text: string };
type Host = HTMLElement & { editContext: InstanceType<typeof EditContext> | null };

/** A word that is begun while the keyboard moves loses its first letter. So that waits until the person has paused. */
const PAUSE_MS = 1000;

/**
 * An input method composes only where it finds a text; elsewhere its first sign falls apart. So a place that has the keyboard
 * without being one takes the signs in, and once they are whole sends them after a key, which leads to a text. That shows them
 * from the first.
 */
export class ComposingPlace {
  private host: Host | null = null;
  /** Who shows the signs, since they are meant for it. */
  private reader?: FocusTarget;

  constructor(private readonly findReader: () => FocusTarget | undefined) {}

  get hasSigns(): boolean {
    return !!this.host?.editContext?.text;
  }

  open(element: HTMLElement): void {
    if (element === this.host) return;
    this.sendOn();
    // Within it, a text would not be one of its own.
    if (element.querySelector('[contenteditable]')) return;
    const host = element as Host;
    try {
      const context = new EditContext();
      let isComposing = false;
      context.addEventListener('compositionstart', () => (isComposing = true));
      context.addEventListener('compositionend', () => (isComposing = false));
      fromEvent(context, 'textupdate')
        .pipe(
          tap(() => (this.reader ??= this.findReader())?.preview?.(context.text)),
          debounceTime(PAUSE_MS),
        )
        // After a slip that was taken back, the word begins anew here.
        .subscribe(() => !isComposing && context.text && host.editContext === context && this.sendOn());
      host.editContext = context;
      host.style.caretColor = 'transparent';
      this.host = host;
    } catch {
      // A button or a link can't, and some browsers don't know of it.
    }
  }

  /** Closes the place. While it is open, it counts as a text in which one writes: no link in it can be pressed. */
  sendOn(): void {
    const { host, reader } = this;
    this.host = null;
    this.reader = undefined;
    if (!host) return;
    const signs = host.editContext?.text;
    host.editContext = null;
    reader?.preview?.('');
    if (!signs) return;
    // Something else has moved the keyboard in the middle of a word.
    if (document.activeElement !== host) return reader?.insert?.(signs);
    host.dispatchEvent(new KeyboardEvent('keydown', { key: signs[0], bubbles: true, cancelable: true }));
    // Where the key has led nowhere, a text that lies covered would take them.
    if (document.activeElement !== host) document.execCommand('insertText', false, signs);
  }
}
