import type { EditorHost } from './editor-host';

/** Takes the keys while the code of `RichEditor` is on its way, so that none is lost. What is typed here counts as Markdown. */
export class PlainEditor {
  private readonly field = document.createElement('textarea');

  constructor(
    element: HTMLElement,
    private readonly host: EditorHost,
  ) {
    const { placeholder } = host;
    Object.assign(this.field, { className: 'vm-editor', rows: 1, dir: 'auto', ariaLabel: 'Message', placeholder });
    this.field.addEventListener('input', () => {
      if (!this.field.value) host.onCleared?.();
      host.onChange();
    });
    this.field.addEventListener('focus', () => host.onFocus?.());
    this.field.addEventListener('keydown', (event) => this.onKeyDown(event));
    element.append(this.field);
  }

  get hasFocus(): boolean {
    return document.activeElement === this.field;
  }

  getDraft(): string {
    return this.field.value;
  }

  setMarkdown(markdown: string): void {
    this.field.value = markdown;
  }

  insertText(text: string): void {
    this.field.setRangeText(text, this.field.selectionStart, this.field.selectionEnd, 'end');
    this.host.onChange();
  }

  focus(): void {
    this.field.focus();
  }

  blur(): void {
    this.field.blur();
  }

  /** The text can still be read and set. */
  destroy(): void {
    this.field.remove();
  }

  private onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    if (!event.repeat) this.host.onSubmit?.();
  }
}
