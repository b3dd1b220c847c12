import { ChangeDetectionStrategy, Component, DestroyRef, ElementRef, inject, input } from '@angular/core';

/** Copied by the build; the picker would otherwise fetch it from a public server. */
const EMOJI_DATA = 'assets/emoji/data.json';

/** All emoji, with search and the most used ones. Open it as a popover; whoever opens it decides when it closes. */
@Component({
  selector: 'app-emoji-picker',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-popover vm-emoji-picker' },
  template: '',
})
export class EmojiPicker {
  readonly onChosen = input.required<(emoji: string) => void>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly destroyRef = inject(DestroyRef);

  constructor() {
    void this.load();
  }

  private async load(): Promise<void> {
    const { Picker } = await import('emoji-picker-element');
    if (this.destroyRef.destroyed) return;
    const picker = new Picker({ dataSource: new URL(EMOJI_DATA, document.baseURI).href });
    picker.addEventListener('emoji-click', ({ detail }) => detail.unicode && this.onChosen()(detail.unicode));
    this.element.append(picker);
    requestAnimationFrame(() => picker.shadowRoot?.querySelector('input')?.focus());
  }
}
