import { ChangeDetectionStrategy, Component, computed, ElementRef, inject, signal, viewChild } from '@angular/core';
import { isShortcut, KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { Icon } from '@ui/icon';
import { type MenuItem, Menus, Overlays } from '@ui/overlays';
import { Tooltip } from '@ui/tooltip';
import {
  attachOutline,
  documentOutline,
  documentTextOutline,
  headsetOutline,
  imageOutline,
  videocamOutline,
} from 'ionicons/icons';
import { ChatThreadState, ColumnActions, elementId } from '../../core';
import { ComposerAttachments } from '../composer-attachments';
import { ComposerState } from '../composer-state';

const PICKERS = [
  { label: 'Photo', icon: imageOutline, accept: 'image/*, .heic, .heif' },
  { label: 'Video', icon: videocamOutline, accept: 'video/*' },
  { label: 'Document', icon: documentOutline, areDocuments: true },
  { label: 'Audio', icon: headsetOutline, accept: 'audio/*' },
];

/** The button that offers what can be added to a message. Ctrl+U presses it in the column that has the keyboard. */
@Component({
  selector: 'app-media-button-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Tooltip],
  template: `
    <button
      #button
      type="button"
      class="vm-icon-button"
      aria-label="Attach file"
      aria-haspopup="menu"
      [appTooltip]="isOpen() ? '' : 'Attach file'"
      [id]="id()"
      [class.is-active]="isOpen()"
      [attr.aria-expanded]="isOpen()"
      (click)="open()"
    >
      <app-icon [icon]="icon" />
    </button>
  `,
})
export class MediaButtonList {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly attachments = inject(ComposerAttachments);
  private readonly actions = inject(ColumnActions);
  private readonly menus = inject(Menus);
  private readonly overlays = inject(Overlays);

  private readonly button = viewChild.required<ElementRef<HTMLElement>>('button');
  protected readonly icon = attachOutline;
  protected readonly id = computed(() => elementId('addMediaFab', this.state.chatType()));
  protected readonly isOpen = signal(false);

  constructor() {
    const keyboard = inject(KeyboardOwner);
    const isFloating = () => this.state.threadShell() === 'float';
    keyboard.addShortcut(ShortcutRank.Overlay, (event) => this.isOpen() && this.onKey(event));
    keyboard.addShortcut(ShortcutRank.FloatingThread, (event) => isFloating() && this.onKey(event));
    keyboard.addShortcut(ShortcutRank.Column, (event) => !isFloating() && this.onKey(event));
  }

  protected async open(): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    this.isOpen.set(true);
    const choice = await this.menus.choose(this.button().nativeElement, this.entries());
    this.isOpen.set(false);
    if (isCurrent()) choice?.();
  }

  private entries(): MenuItem<() => void>[] {
    const files = PICKERS.map(({ label, icon, ...choice }, index) => ({
      label,
      icon,
      isPreselected: index === 0,
      value: () => void this.attachments.pickFiles(choice),
    }));
    const note = { label: 'Note', icon: documentTextOutline, value: () => this.actions.onAddNoteClick() };
    return this.state.facts().hasNoteEntry ? [note, ...files] : files;
  }

  private onKey(event: KeyboardEvent): boolean {
    if (!isShortcut(event, 'u') || !this.composer.isActive()) return false;
    if (this.isOpen()) this.overlays.closePopovers();
    else void this.open();
    return true;
  }
}
