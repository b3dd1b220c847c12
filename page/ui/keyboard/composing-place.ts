import { debounceTime, fromEvent, tap } from 'rxjs';

/** Missing in the types, and in some browsers. */
declare const EditContext: new () => EventTarget & { readonly text: string };
type Host = HTMLElement & { editContext: InstanceType<typeof EditContext> | null };

/** Korean syllables follow each other at once, and a move of the keyboard between two would cost the second its first letter. */
const PAUSE_MS = 50;

/**
 * An input method composes only where it finds a text; elsewhere its first sign falls apart. So a place that has the keyboard
 * without being one takes the signs in, and once they are whole sends them after a key, which leads to a text. That shows them
 * from the first.
 */
export class ComposingPlace {
  private host: Host | null = null;
  /** Of the text that they are for. */
  private preview?: (signs: string) => void;

  constructor(private readonly findPreview: () => typeof this.preview) {}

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
          tap(() => (this.preview ??= this.findPreview())?.(context.text)),
          debounceTime(PAUSE_MS),
        )
        .subscribe(() => isComposing || this.sendOn());
      host.editContext = context;
      host.style.caretColor = 'transparent';
      this.host = host;
    } catch {
      // A button or a link can't, and some browsers don't know of it.
    }
  }

  /** Closes the place. While it is open, it counts as a text in which one writes: no link in it can be pressed. */
  sendOn(): void {
    const { host } = this;
    this.host = null;
    if (!host) return;
    const signs = host.editContext?.text;
    host.editContext = null;
    this.preview?.('');
    this.preview = undefined;
    if (!signs) return;
    host.dispatchEvent(new KeyboardEvent('keydown', { key: signs[0], bubbles: true, cancelable: true }));
    // Where the key has led nowhere, a text that lies covered would take them.
    if (document.activeElement !== host) document.execCommand('insertText', false, signs);
  }
}
