import { ChangeDetectionStrategy, Component, computed, effect, inject, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { EmojiPicker } from '@ui/editor/emoji-picker';
import { IconButton } from '@ui/icon-button';
import { type OverlayHandle, Overlays } from '@ui/overlays';
import { happyOutline } from 'ionicons/icons';
import { ChatThreadState, elementId } from '../../core';
import { ComposerEditor } from '../composer-editor';
import { ComposerState } from '../composer-state';

/** Opens and closes the emoji picker, which stays open for several emoji in a row. */
@Component({
  selector: 'app-emoji-button',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [IconButton],
  template: `
    <button
      #button
      appIconButton="Emoji"
      [icon]="icon"
      [id]="id()"
      [class.is-active]="picker()"
      [attr.aria-expanded]="!!picker()"
      (pointerdown)="isClosingPress = !!picker()"
      (click)="toggle(button.element)"
    ></button>
  `,
})
export class EmojiButton {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly overlays = inject(Overlays);

  protected readonly icon = happyOutline;
  protected readonly id = computed(() => elementId('emoji-trigger', this.state.chatType()));
  protected readonly picker = signal<OverlayHandle | null>(null);
  /** A click on the button is also a click outside the picker, which has closed by the time it gets here. */
  protected isClosingPress = false;

  constructor() {
    effect((onCleanup) => {
      this.state.getThreadId();
      this.composer.canWrite();
      onCleanup(() => this.close());
    });
    this.editor.submit$.pipe(takeUntilDestroyed()).subscribe(() => this.close());
  }

  protected async toggle(button: HTMLElement): Promise<void> {
    const wasOpen = this.isClosingPress || !!this.picker();
    this.isClosingPress = false;
    if (wasOpen) return this.close();

    const onChosen = (emoji: string) => this.editor.insertTextIntoEditorAtCurrentCursorPos(emoji);
    const picker = this.overlays.open(EmojiPicker, { at: button, showBackdrop: false, ariaLabel: 'Emoji', inputs: { onChosen } });
    this.picker.set(picker);
    await picker.didDismiss;
    this.picker.set(null);
  }

  private close(): void {
    void untracked(this.picker)?.dismiss();
  }
}
