import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  type ElementRef,
  inject,
  Injector,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { UserService } from '@account/directory/user.service';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { NotePriorityEnum, NoteStatusEnum } from '@core/records';
import { ExtraOverlayRegistry } from '@core/state/extra-overlay-registry';
import { UserState } from '@core/state/user-state';
import { sortedByName } from '@core/utils/lists';
import { holdsText } from '@core/utils/search-text';
import { ParticipantPicker } from '@groups';
import { ForwardDialog } from '@message-actions/forwarding';
import { Avatar } from '@ui/avatar';
import { IconButton } from '@ui/icon-button';
import { FocusOnShow } from '@ui/focus-on-show';
import { Icon } from '@ui/icon';
import { Overlays } from '@ui/overlays';
import { addOutline, alarmOutline, closeOutline, eyeOutline, todayOutline } from 'ionicons/icons';
import { labelOptionsOf } from '../../label-options';
import { FilterChip } from './filter-chip';
import { type PeopleField, ThreadListFilter } from './thread-list-filter';

const QUICK_FILTERS = [
  { text: 'Due Today', field: 'DUE_TODAY', icon: todayOutline },
  { text: 'Overdue', field: 'OVERDUE', icon: alarmOutline },
  { text: 'Following', field: 'FOLLOWING', icon: eyeOutline },
] as const;

const TYPES = [
  { text: 'All', value: 'ALL' },
  { text: 'Threads', value: 'THREADS' },
  { text: 'Notes', value: 'NOTES' },
  { text: 'Tasks', value: 'TASKS' },
] as const;

const PEOPLE_ROWS: { title: string; field: PeopleField; types: string[] }[] = [
  { title: 'Senders', field: 'senders', types: ['THREADS'] },
  { title: 'Assigned To', field: 'assignedTo', types: ['TASKS'] },
  { title: 'Followers', field: 'followers', types: ['NOTES', 'TASKS'] },
];

/** The side menu over a thread list in which its filter is set. Every choice takes effect at once; its content tells the outcome. */
@Component({
  selector: 'app-thread-filter-menu',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, FilterChip, FocusOnShow, Icon, IconButton],
  host: { '(click)': '$event.target === $event.currentTarget ? closed.emit() : undefined' },
  templateUrl: './thread-filter-menu.component.html',
  styleUrl: './thread-filter-menu.css',
})
export class ThreadFilterMenu {
  /** Null in the list of all threads. */
  readonly conversation = input.required<Conversation | null>();
  readonly closed = output();

  protected readonly filter = inject(ThreadListFilter);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly userService = inject(UserService);
  private readonly participantPicker = inject(ParticipantPicker);
  private readonly forwardDialog = inject(ForwardDialog);
  private readonly overlays = inject(Overlays);
  private readonly injector = inject(Injector);

  private readonly labelInput = viewChild<ElementRef<HTMLElement>>('labelInput');
  private readonly labelOptions = labelOptionsOf(computed(() => this.conversation()?.id));

  protected readonly icons = { addOutline, closeOutline };
  protected readonly radioName = crypto.randomUUID();
  protected readonly quickFilters = QUICK_FILTERS;
  protected readonly types = TYPES;
  protected readonly statuses = Object.entries(NoteStatusEnum);
  protected readonly priorities = Object.entries(NotePriorityEnum) as [keyof typeof NotePriorityEnum, string][];
  protected readonly labelText = signal('');

  protected readonly chosenConversation = computed(() => {
    const id = this.filter.threadsFilter().conversations.at(0)?.id;
    return id ? { chat: this.conversations.getConversationById(id) } : undefined;
  });

  /** A row that the chosen type hides keeps its people. */
  protected readonly peopleRows = computed(() => {
    const record = this.filter.threadsFilter();
    return PEOPLE_ROWS.filter(({ types }) => types.includes(record.type)).map((row) => ({
      ...row,
      people: record[row.field].map(({ linkId }) => {
        const user = this.users.getUserFromState(linkId);
        return { linkId, name: user?.fullName || user?.serverName || 'Unknown Contact', photo: user?.photo };
      }),
    }));
  });

  protected readonly suggestions = computed(() => {
    const [text, chosen] = [this.labelText().trim(), this.filter.threadsFilter().labels];
    return this.labelOptions().filter((label) => !chosen.includes(label) && holdsText(label, text));
  });

  constructor() {
    inject(ExtraOverlayRegistry).register();
    inject(KeyboardOwner).addShortcut(ShortcutRank.Overlay, ({ key }) => {
      if (key !== 'Escape' || this.overlays.getTop()) return false;
      this.closed.emit();
      return true;
    });
  }

  protected onQuickFilter(field: (typeof QUICK_FILTERS)[number]['field']): void {
    this.filter.onFilterChange({ [field]: !this.filter.threadsFilter()[field] });
  }

  protected async addPeople(field: PeopleField): Promise<void> {
    const me = this.users.getUserFromState(this.users.getCurrentUserLinkId());
    const members = sortedByName([...this.userService.getOnlyLinkedUsersInfoListFromUserState(false), ...(me ? [me] : [])]);
    // The picker refuses a group that one has left, whose threads are still listed.
    const threadInfo = this.conversation()?.hasLeftGroup ? null : this.conversation();
    const picked = await this.participantPicker.pickPeople({ members, threadInfo });
    if (picked) this.filter.addPeople(field, picked);
  }

  protected async addConversations(group: HTMLElement): Promise<void> {
    const picked = await this.forwardDialog.open('select');
    if (!picked) return;
    this.filter.setConversation(this.conversations.getOrBegin(picked.conversation).id);
    group.focus();
  }

  protected addLabels(): void {
    this.filter.isLabelInputShown.set(true);
    const goThere = () => {
      const field = this.labelInput()?.nativeElement;
      field?.focus({ preventScroll: true });
      field?.closest('fieldset')?.scrollIntoView({ block: 'nearest' }); // with its suggestions
    };
    afterNextRender(goThere, { injector: this.injector });
  }

  protected addLabel(text: string): void {
    this.filter.addNewLabel(text);
    this.labelText.set('');
    this.addLabels(); // the new chip has moved the field down
  }

  protected onKeyDownLabelInput({ key }: KeyboardEvent): void {
    if (key === 'Enter') this.addLabel(this.labelText());
  }
}
