import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  Injector,
  signal,
  viewChild,
} from '@angular/core';
import { callOutline, mailOutline, peopleOutline } from 'ionicons/icons';
import { ContactService } from '@account/directory/contact.service';
import type { ConversationRecord } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Icon } from '@ui/icon';
import { OverlayHandle } from '@ui/overlays';
import { SearchField } from '@ui/search-field';
import { DirectoryList } from '../picker/directory-list';
import { PickerKeys } from '../picker/picker-keys';
import { ContactSections } from './contact-sections';
import type { DirectoryEntry } from './directory-entries';
import { FindPerson } from './find-person';

/** What the contact list closes with. The conversation with a person may not exist yet. */
export interface ContactPick {
  conversation: ConversationRecord;
}

/** The dialog in which one picks whom to write to. */
@Component({
  selector: 'contact-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DirectoryList, FindPerson, Icon, SearchField],
  providers: [ContactSections],
  hostDirectives: [PickerKeys],
  host: { class: 'vm-dialog vm-dialog--picker', '(keydown.escape)': 'leaveFindView($event)' },
  templateUrl: './contact-list.component.html',
  styles: '.vm-button--text { padding-inline: var(--vm-4); }',
})
export class ContactListComponent {
  protected readonly sections = inject(ContactSections);
  protected readonly overlay = inject<OverlayHandle<ContactPick>>(OverlayHandle);
  private readonly contactService = inject(ContactService);
  private readonly db = inject(DbOperationService);
  private readonly injector = inject(Injector);
  private readonly searchField = viewChild(SearchField);

  protected readonly icons = { callOutline, mailOutline, peopleOutline };
  /** By what the find view looks somebody up, while it is open. */
  protected readonly searchType = signal<'email' | 'phone' | undefined>(undefined);
  protected readonly queryAlreadyPublished = signal(false);
  protected readonly contactStoreCompleted = computed(() => !!this.db.holdings().hasContacts);

  protected onConversationSelect({ conversation }: DirectoryEntry): void {
    void this.overlay.dismiss({ conversation });
  }

  /** From the list itself Escape closes the dialog, also when it is pressed before the find view has been taken away. */
  protected leaveFindView(event: Event): void {
    if (!this.searchType()) return;
    event.preventDefault();
    this.closeFindView();
  }

  protected closeFindView(): void {
    this.searchType.set(undefined);
    afterNextRender(() => this.searchField()?.focus(), { injector: this.injector });
  }

  protected publishContactQuery(): void {
    this.queryAlreadyPublished.set(true);
    this.contactService.publishContactQueryToMobile(true);
    this.searchField()?.focus();
  }
}
