import { ChangeDetectionStrategy, Component, inject, input, signal } from '@angular/core';
import { codeOutline, codeSlashOutline, linkOutline, listOutline } from 'ionicons/icons';
import { Icon } from '../icon';
import { Overlays } from '../overlays';
import { Name } from '../name';
import type { TextFormat } from './editor-host';
import { LinkPopover } from './link-popover';
import type { RichEditor } from './rich-editor';

interface FormatButton {
  format: TextFormat;
  label: string;
  sign?: string;
  icon?: string;
}

const GROUPS: FormatButton[][] = [
  [
    { format: 'bold', label: 'Bold', sign: 'B' },
    { format: 'italic', label: 'Italic', sign: 'I' },
    { format: 'strike', label: 'Strikethrough', sign: 'S' },
  ],
  [{ format: 'link', label: 'Link', icon: linkOutline }],
  [
    { format: 'orderedList', label: 'Numbered list', sign: '1.' },
    { format: 'bulletList', label: 'Bulleted list', icon: listOutline },
    { format: 'blockquote', label: 'Quote', sign: '”' },
  ],
  [
    { format: 'code', label: 'Code', icon: codeOutline },
    { format: 'codeBlock', label: 'Code block', icon: codeSlashOutline },
  ],
];

/** The buttons that format the selection, pressed for the formats at the caret. */
@Component({
  selector: 'app-format-bar',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Name],
  host: { role: 'group', 'aria-label': 'Formatting' },
  styles: `
    :host {
      display: flex;
      flex: 1;
      align-items: center;
      gap: 1px;
      min-width: 0;
      height: 100%;
      margin-inline-start: -3px;
      padding-inline-start: 3px;
      overflow: auto hidden;
      scrollbar-width: none;
    }
    /* A narrow column takes the room from between the buttons. */
    button {
      flex: 0 1 24px;
      min-width: 19px;
    }
    i {
      flex: none;
      width: 1px;
      height: 16px;
      margin: 0 4px;
      background: var(--vm-line-strong);
    }
    /* Drawn, not written: whoever speaks to the computer says the label. */
    span::before {
      content: attr(data-sign);
    }
    .italic {
      font-style: italic;
      font-weight: 400;
    }
    .strike {
      font-weight: 400;
      text-decoration: line-through;
    }
    .blockquote {
      padding-top: 7px;
      font-size: 20px;
    }
  `,
  template: `
    @for (group of groups; track group) {
      @if (!$first) {
        <i></i>
      }
      @for (button of group; track button.format) {
        @let isActive = activeFormats().includes(button.format);
        <button
          type="button"
          class="vm-icon-button vm-icon-button--tiny"
          [class.is-active]="isActive"
          [attr.aria-pressed]="isActive"
          [appName]="button.label"
          (click)="press(button.format)"
        >
          @if (button.icon) {
            <app-icon [icon]="button.icon" />
          } @else {
            <span [class]="button.format" [attr.data-sign]="button.sign"></span>
          }
        </button>
      }
    }
  `,
})
export class FormatBar {
  readonly activeFormats = input.required<readonly TextFormat[]>();
  /** Null until its code is loaded. */
  readonly editor = input.required<RichEditor | null>();

  private readonly overlays = inject(Overlays);
  protected readonly groups = GROUPS;

  protected press(format: TextFormat): void {
    const editor = this.editor();
    if (format !== 'link') editor?.toggle(format);
    else if (editor) void this.askForAddress(editor);
  }

  /** Above the words that it is about. */
  private async askForAddress(editor: RichEditor): Promise<void> {
    const typed = signal<string | null>(null);
    const options = {
      at: editor.selectionRect(),
      isAbove: true,
      ariaLabel: 'Link',
      inputs: { address: editor.linkAddress(), typed },
    };
    const { data, role } = await this.overlays.open<string>(LinkPopover, options).didDismiss;
    const address = data ?? (role === 'backdrop' ? typed() : null);
    if (address !== null) editor.setLinkAddress(address);
    else if (role) editor.focus();
  }
}
