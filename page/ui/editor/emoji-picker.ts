import { afterNextRender, ChangeDetectionStrategy, Component, ElementRef, inject, input } from '@angular/core';
import { Picker } from 'emoji-picker-element';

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

  constructor() {
    const picker = new Picker({ dataSource: new URL(EMOJI_DATA, document.baseURI).href });
    picker.addEventListener('emoji-click', ({ detail }) => detail.unicode && this.onChosen()(detail.unicode));
    inject<ElementRef<HTMLElement>>(ElementRef).nativeElement.append(picker);
    // After the popover, which finds no field within the picker and takes the keyboard itself.
    afterNextRender({ read: () => picker.shadowRoot?.querySelector('input')?.focus() });
  }
}
