import { ChangeDetectionStrategy, Component, computed, effect, inject, input, untracked } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { MessageContentType, noteContentOf, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import { calendarOutline, flag, timeOutline } from 'ionicons/icons';
import { AttachmentStrip } from './attachment-strip';
import { dueTextsOf, priorityChipOf } from './note-look';

/** The others are counted: a peer's note can hold enough to stall the column. */
const MAX_LABELS = 30;

/** What stands under a message: the properties of a note, and whatever is attached to it. A click is its host's. */
@Component({
  selector: 'app-note-details-preview',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AttachmentStrip, Avatar, Icon, Tooltip],
  styles: ':host { display: block; } .vm-card__chips:empty { display: none; }',
  template: `
    @if (note(); as note) {
      <div class="vm-card__chips">
        @if (priority(); as priority) {
          <span class="vm-chip" [class]="priority.cssClass"
            ><app-icon class="vm-icon--xs" [icon]="icons.flag" />{{ priority.label }}</span
          >
        }
        @if (due().date; as date) {
          <span class="vm-chip"><app-icon class="vm-icon--xs" [icon]="icons.calendarOutline" />{{ date }}</span>
        }
        @if (due().time; as time) {
          <span class="vm-chip"><app-icon class="vm-icon--xs" [icon]="icons.timeOutline" />{{ time }}</span>
        }
        @if (note.assignedTo) {
          @let name = assignee()?.fullName;
          <app-avatar
            size="xs"
            role="img"
            [attr.aria-label]="'Assigned to ' + (name ?? 'Unknown Contact')"
            [name]="name"
            [picture]="assignee()?.photo"
            [appTooltip]="name"
          />
        }
        @for (label of note.labels.slice(0, maxLabels); track label) {
          <span class="vm-chip"
            ><span class="vm-cut" dir="auto">{{ label }}</span></span
          >
        }
        @if (note.labels.length > maxLabels) {
          <span class="vm-chip">+{{ note.labels.length - maxLabels }}</span>
        }
      </div>
    }
    @if (attachments().length > 0) {
      <app-attachment-strip [attachments]="attachments()" />
    }
  `,
})
export class NoteDetailsPreviewComponent {
  readonly chat = input.required<RelayJson>();

  private readonly users = inject(UserState);
  private readonly threads = inject(MessageThreadService);
  private readonly loggerService = inject(LoggerService);

  private readonly messageId = computed(() => this.chat().messageId);
  protected readonly icons = { calendarOutline, flag, timeOutline };
  protected readonly maxLabels = MAX_LABELS;
  protected readonly note = computed(() =>
    this.chat().contentType === MessageContentType.note ? noteContentOf(this.chat()) : null,
  );
  protected readonly priority = computed(() => priorityChipOf(this.note()?.priority ?? 'NONE'));
  protected readonly due = computed(() => dueTextsOf(this.note() ?? {}));
  protected readonly assignee = computed(() => this.users.getUserFromState(this.note()?.assignedTo));
  protected readonly attachments = computed(() => this.threads.getAttachmentsFromState(this.messageId()));

  constructor() {
    effect(() => {
      const messageId = this.messageId();
      untracked(() => this.threads.getThreadCountOfGivenMessages([{ messageId }])).catch((error) =>
        this.loggerService.warn('NoteDetailsPreview: the attachments could not be read', error),
      );
    });
  }
}
