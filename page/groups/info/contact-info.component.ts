import { ChangeDetectionStrategy, Component, computed, inject, input, type OnInit, output } from '@angular/core';
import { UserState } from '@core/state/user-state';
import { banOutline, trashOutline } from 'ionicons/icons';
import { ChatService } from '@account/directory/chat.service';
import { UserService } from '@account/directory/user.service';
import type { Conversation } from '@core/conversations/conversation';
import { Avatar } from '@ui/avatar';
import { FocusOnShow } from '@ui/focus-on-show';
import { Icon } from '@ui/icon';
import { DirectoryEntries } from '../contacts/directory-entries';
import { GroupRequests } from '../group-requests';

/** A person's photo, name and number, and what can be done about the chat with them. */
@Component({
  selector: 'app-contact-info',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon],
  hostDirectives: [FocusOnShow],
  host: { tabindex: '-1' },
  styleUrl: './info.css',
  template: `
    <div class="portrait">
      <app-avatar size="xl" [name]="name()" [picture]="person()?.photo ?? threadInfo().avatar" />
      <h3 dir="auto">{{ name() }}{{ isSelf() ? ' (You)' : '' }}</h3>
      <div class="note">{{ contactPhoneNo() }}</div>
    </div>
    <div class="endings">
      @if (isBlocked() || !isSelf()) {
        <button class="vm-row vm-row--entry vm-row--danger" (click)="setBlocked(!isBlocked())">
          <app-icon [icon]="icons.banOutline" />{{ isBlocked() ? 'Unblock' : 'Block' }}
        </button>
      }
      <button class="vm-row vm-row--entry vm-row--danger" (click)="deleteChat.emit()">
        <app-icon [icon]="icons.trashOutline" />Delete Chat
      </button>
    </div>
  `,
})
export class ContactInfoComponent implements OnInit {
  readonly threadInfo = input.required<Conversation>();
  readonly deleteChat = output();

  private readonly users = inject(UserState);
  private readonly userService = inject(UserService);
  private readonly chatService = inject(ChatService);
  private readonly entries = inject(DirectoryEntries);
  private readonly requests = inject(GroupRequests);

  protected readonly icons = { banOutline, trashOutline };
  protected readonly person = computed(() => this.users.getUserFromState(this.threadInfo().id));
  protected readonly name = computed(() => this.person()?.fullName ?? this.threadInfo().name);
  protected readonly isSelf = computed(() => this.threadInfo().id === this.users.getCurrentUserLinkId());
  protected readonly isBlocked = computed(() => !!(this.person() ?? this.threadInfo()).blocked);
  protected readonly contactPhoneNo = computed(() => {
    const person = this.person();
    return person?.phone ? this.entries.phoneLine(person.phone, person.linkId) : '';
  });

  ngOnInit(): void {
    void this.userService.getUserDetails(this.threadInfo().id);
  }

  /** The entry changes when the back end's event arrives. */
  protected async setBlocked(blocked: boolean): Promise<void> {
    const request = this.chatService.setUserPreferencesV2(this.threadInfo().id, 'user', { blocked });
    await this.requests.attempt(request, `Could not ${blocked ? 'block' : 'unblock'} this contact`);
  }
}
