/** Missing in the types, and in some browsers. */
declare const EditContext: new () => EventTarget;
type Host = HTMLElement & { editContext: EventTarget | null };

/**
 * An input method composes only where it finds a text; elsewhere its first sign falls apart. So a place that has the keyboard
 * without being one takes that sign in, and once it is whole sends it after a key, which leads to a text.
 */
export class ComposingPlace {
  private host: Host | null = null;
  /** It takes the keyboard only for this. */
  private isLent = false;

  isAt(element: Element | null): boolean {
    return !!element && element === this.host;
  }

  open(element: HTMLElement): void {
    this.close();
    // Within it, a text would not be one of its own.
    if (element.querySelector('[contenteditable]')) return;
    const host = element as Host;
    try {
      const context = new EditContext();
      context.addEventListener('compositionend', (event) => this.sendOn((event as CompositionEvent).data), { once: true });
      host.editContext = context;
      host.style.caretColor = 'transparent';
      this.host = host;
    } catch {
      // A button or a link can't, and some browsers don't know of it.
    }
  }

  /** The words that are marked there stay so. */
  openAtSelection(): void {
    const { commonAncestorContainer: node } = document.getSelection()!.getRangeAt(0);
    const element = (node instanceof HTMLElement ? node : node.parentElement)?.closest<HTMLElement>('article, div');
    if (element) this.open(element);
    if (!element || !this.host) return;
    this.isLent = !element.hasAttribute('tabindex');
    if (this.isLent) element.tabIndex = -1;
    element.focus({ preventScroll: true });
  }

  /** While it is open, the place counts as a text in which one writes: no link in it can be pressed. */
  close(): void {
    const { host, isLent } = this;
    [this.host, this.isLent] = [null, false];
    if (host) host.editContext = null;
    if (isLent) host?.removeAttribute('tabindex');
  }

  private sendOn(signs: string): void {
    const { host } = this;
    this.close();
    if (!signs || !host) return;
    host.dispatchEvent(new KeyboardEvent('keydown', { key: signs[0], bubbles: true, cancelable: true }));
    // Where the key has led nowhere, a text that lies covered would take them.
    if (document.activeElement !== host) document.execCommand('insertText', false, signs);
  }
}
