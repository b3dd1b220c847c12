import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { firstText } from '@core/messages/content-json';
import { contentOf, type RelayJson } from '@core/records';
import { Avatar } from '@ui/avatar';
import { Tooltip } from '@ui/tooltip';
import { MediaMark } from './media-mark';

const MAX_NAME_LENGTH = 20;

/** A contact that somebody shared: its name and number, once its card has been read. */
@Component({
  selector: 'app-contact-in-chat-window',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, MediaMark, Tooltip],
  host: { class: 'vm-file' },
  styles: `
    :host {
      grid-template-columns: 38px minmax(0, 1fr);
      height: 57px;
      cursor: default;
    }
    :host b {
      font: var(--vm-type-strong);
      text-transform: capitalize;
    }
    :host small {
      font: var(--vm-type-small);
    }
  `,
  template: `
    @if (message().isContentExists) {
      <app-avatar size="md" [name]="name()" />
      <div>
        <b class="vm-cut" dir="auto" [appTooltip]="name()">{{ shortName() }}</b>
        <small class="vm-cut">{{ message().contactNumber }}</small>
      </div>
    } @else {
      <app-media-mark [message]="message()" />
      <b>Contact</b>
    }
  `,
})
export class ContactInChatWindowComponent {
  readonly message = input.required<RelayJson>();

  protected readonly name = computed(() => firstText(this.message().contactName, contentOf(this.message()).contactName));
  protected readonly shortName = computed(() => {
    const letters = [...this.name()];
    return letters.length > MAX_NAME_LENGTH ? `${letters.slice(0, MAX_NAME_LENGTH).join('')}...` : this.name();
  });
}
