import { AsyncPipe } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  resource,
  untracked,
} from '@angular/core';
import { UserService } from '@account/directory/user.service';
import { shouldDownloadQuoteThumb, shouldExistThumbInMediaDb } from '@core/files/media-rules';
import { normalizeContentType } from '@core/messages/content-json';
import { MentionNames } from '@core/messages/mention-names';
import { messageIconOf, messageNameOf } from '@core/messages/message-kinds';
import { contentOf, MessageContentType, quoteOf, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { QuoteThumbPipe, sameFiles } from '@media';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { warning } from 'ionicons/icons';
import { ColumnActions } from '../../core';

/** The block at the top of a reply that tells what it answers. Pressing it goes there. */
@Component({
  selector: 'replied',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, Icon, QuoteThumbPipe, Name],
  host: {
    class: 'vm-quote',
    role: 'button',
    tabindex: '0',
    '(click)': 'actions.goToRepliedMessage(message())',
    '(keydown.enter)': 'actions.goToRepliedMessage(message())',
  },
  styles: `
    :host {
      align-items: center;
    }
    :host(:focus-visible) {
      box-shadow: var(--vm-focus-inset);
    }
    span.text {
      display: -webkit-box;
      overflow: hidden;
      -webkit-box-orient: vertical;
      -webkit-line-clamp: 3;
    }
    button {
      display: flex;
      --soft: var(--link);
    }
    .keeps-room {
      margin: var(--vm-4);
    }
    app-icon {
      color: var(--soft);
    }
  `,
  template: `
    <div>
      <b class="vm-cut" dir="auto">{{ fullName() }}</b>
      <span class="text" dir="auto">{{ formattedMsg() }}</span>
    </div>
    @if (hasPicture()) {
      @let picture = files() | quoteThumb | async;
      @if (picture) {
        <img alt="" draggable="false" [src]="picture" />
      } @else if (picture === '' && canDownload()) {
        <button
          type="button"
          class="keeps-room"
          appName="Could not load. Try again"
          (click)="retry($event)"
          (keydown.enter)="$event.stopPropagation()"
        >
          <app-icon [icon]="warning" />
        </button>
      } @else {
        <app-icon class="keeps-room" [icon]="icon() ?? warning" />
      }
    } @else if (icon(); as icon) {
      <app-icon [icon]="icon" />
    }
  `,
})
export class RepliedComponent {
  /** The reply. */
  readonly message = input.required<RelayJson>();

  protected readonly actions = inject(ColumnActions);
  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);
  private readonly messageTable = inject(DbOperationService).messageTable;

  private readonly quote = computed(() => quoteOf(this.message()));
  private readonly sourceId = computed(() => this.quote().sourceMessageId ?? '');
  private readonly authorId = computed(() => this.quote().sourceUserLinkId || this.quote().sourceUserId || '');
  private readonly sourceType = computed(() => normalizeContentType(this.quote().sourceContentType));
  private readonly source = computed(() => {
    const { sourceContentType: contentType, sourceContentName: name } = this.quote();
    return { contentType, contentJson: { name } };
  });
  /** A note is quoted by the title that it has now. */
  private readonly noteTitle = resource({
    params: () => (this.sourceType() === MessageContentType.note ? this.sourceId() : undefined),
    loader: async ({ params: id }) => contentOf((await this.messageTable.getById(id)) ?? {}).title,
  });

  protected readonly warning = warning;
  protected readonly files = linkedSignal(sameFiles(this.message));
  protected readonly canDownload = computed(() => shouldDownloadQuoteThumb(this.files()));
  protected readonly hasPicture = computed(() => shouldExistThumbInMediaDb(this.sourceType() ?? MessageContentType.text));
  protected readonly icon = computed(() => messageIconOf(this.source()));

  protected readonly fullName = computed(() => {
    const id = this.authorId();
    if (this.users.isCurrentUser(id)) return 'You';
    return this.users.getUserFromState(id)?.fullName || this.quote().sourceUserName || '';
  });

  protected readonly formattedMsg = computed(() => {
    const quote = this.quote();
    const title = this.noteTitle.hasValue() ? this.noteTitle.value() : '';
    const text = this.mentionNames.getFilteredChatMsgForNotification(quote.sourceMessageText ?? '', quote);
    return title || text || messageNameOf(this.source());
  });

  constructor() {
    const userService = inject(UserService);
    effect(() => {
      const id = this.authorId();
      untracked(() => void userService.getUserDetails(id));
    });
  }

  /** The pipe loads anew for every new record. */
  protected retry(event: Event): void {
    event.stopPropagation();
    this.files.update((reply) => ({ ...reply }));
  }
}
