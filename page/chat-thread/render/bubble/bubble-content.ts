import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { formatBytes } from '@core/messages/content-json';
import { messageKindOf, messageNameOf } from '@core/messages/message-kinds';
import { resolveMessagePreviewIcon } from '@core/messages/message-preview';
import { contentOf, type RelayJson } from '@core/records';
import { WebLinkPreviewComponent } from '@media';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import { AudioPlayer } from '../content/audio-player';
import { ContactInChatWindowComponent } from '../content/contact-in-chat-window.component';
import { blockOf } from '../content/content-layout';
import { FileBlock } from '../content/file-block';
import { MediaBox } from '../content/media-box';

/** What a message holds besides its text. A content without a block of its own is named in a few words. */
@Component({
  selector: 'app-bubble-content',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AudioPlayer, ContactInChatWindowComponent, FileBlock, Icon, MediaBox, Tooltip, WebLinkPreviewComponent],
  styles: `
    :host {
      display: contents;
    }
    .vm-file {
      margin-bottom: var(--vm-2);
    }
    div.vm-file {
      grid-template-columns: auto minmax(0, 1fr);
      min-width: 170px;
      max-width: 340px;
      cursor: default;
    }
    .vm-file__kind {
      color: var(--link);
      background: color-mix(in srgb, var(--link) 14%, transparent);
    }
    div.unsupported-feature {
      max-width: none;
      font: var(--vm-type-small);
    }
  `,
  template: `
    @let block = this.block();
    @switch (block) {
      @case ('picture') {
        <app-media-box [message]="message()" />
      }
      @case ('audio') {
        <app-audio-player [message]="message()" />
      }
      @case ('file') {
        <app-file-block [message]="message()" />
      }
      @case ('contact') {
        <app-contact-in-chat-window [message]="message()" />
      }
      @case ('link') {
        <web-link-preview [message]="message()" />
      }
      @case ('call') {
        <span class="vm-call">{{ name() }} <app-icon class="vm-icon--sm" [icon]="icon()" /></span>
      }
      @case ('card') {
        <div class="vm-file">
          <span class="vm-file__kind"><app-icon [icon]="icon()" /></span>
          <div class="vm-cut">
            <b class="vm-cut" dir="auto" [appTooltip]="name()">{{ name() }}</b>
            <small class="vm-cut">{{ details() }}</small>
          </div>
        </div>
      }
      @case ('notice') {
        <div class="vm-file unsupported-feature">
          <app-icon [icon]="icon()" />Unsupported feature, please update your Velmora app.
        </div>
      }
      @case ('note') {}
      @case ('text') {}
      @default never;
    }
  `,
})
export class BubbleContent {
  readonly message = input.required<RelayJson>();

  protected readonly block = computed(() => blockOf(this.message()));
  protected readonly icon = computed(() => resolveMessagePreviewIcon(this.message()));
  protected readonly name = computed(() => messageNameOf(this.message()));
  /** What the name doesn't say yet. */
  protected readonly details = computed(() => {
    const { name } = messageKindOf(this.message());
    return [name === this.name() ? '' : name, formatBytes(contentOf(this.message()).size)].filter(Boolean).join(' · ');
  });
}
