import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { arrowBackOutline, personOutline } from 'ionicons/icons';
import { UserService } from '@account/directory/user.service';
import { PhoneField } from '@account/sign-in/phone/phone-field';
import { FocusOnShow } from '@ui/focus-on-show';
import { IconButton } from '@ui/icon-button';
import { Icon } from '@ui/icon';
import { DirectoryEntries, type DirectoryEntry } from './directory-entries';
import { DirectoryRow } from './directory-row';

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** Asks the back end for the one person with an e-mail address or a phone number. */
@Component({
  selector: 'app-find-person',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DirectoryRow, FocusOnShow, Icon, PhoneField, IconButton],
  host: { tabindex: '-1' },
  styles: `
    :host {
      flex: 1;
      min-height: 0;
      overflow: auto;
      box-shadow: none;
    }
    form {
      display: grid;
      gap: var(--vm-4);
      padding: var(--vm-2) var(--vm-6) var(--vm-6);
    }
    .vm-field__note {
      min-height: 1lh;
    }
  `,
  template: `
    @let title = searchType() === 'email' ? 'Find by Email' : 'Find by Phone Number';
    <header class="vm-dialog__head">
      <button appIconButton="Back" [icon]="icons.arrowBackOutline" (click)="back.emit()"></button>
      <h2 class="vm-dialog__title">{{ title }}</h2>
    </header>

    <form novalidate (submit)="$event.preventDefault(); search()">
      @if (searchType() === 'email') {
        @let isWrong = isMailTouched() && !wanted();
        <div class="vm-field" [class.is-invalid]="isWrong">
          <input
            #field
            appFocusOnShow
            inputmode="email"
            placeholder="Search with email address"
            aria-label="Email address"
            spellcheck="false"
            (input)="email.set(field.value.trim())"
            (blur)="isMailTouched.set(true)"
          />
          <div class="vm-field__note" role="alert">{{ isWrong ? 'Please enter a valid email.' : '' }}</div>
        </div>
      } @else {
        <app-phone-field placeholder="Enter phone number" />
      }
      <!-- Disabled for real, it would drop the focus in a lookup, and swallow an Enter that comes before it is redrawn. -->
      <button class="vm-button vm-button--primary" aria-label="Continue" [attr.aria-disabled]="!wanted() || isApiCall()">
        @if (isApiCall()) {
          <span class="vm-spin"></span>
        } @else {
          Continue
        }
      </button>
    </form>

    <div class="vm-dialog__body--list" role="status">
      @if (foundUser(); as entry) {
        <button id="direct_search_result" class="vm-row" (click)="found.emit(entry)">
          <app-directory-row [entry]="entry" />
        </button>
      } @else if (foundUser() === null) {
        <div class="vm-empty"><app-icon [icon]="icons.personOutline" />No User Found</div>
      }
    </div>
  `,
})
export class FindPerson {
  readonly searchType = input.required<'email' | 'phone'>();
  /** The person that was found has been chosen. */
  readonly found = output<DirectoryEntry>();
  readonly back = output();

  private readonly userService = inject(UserService);
  private readonly entries = inject(DirectoryEntries);
  private readonly phoneField = viewChild(PhoneField);

  protected readonly icons = { arrowBackOutline, personOutline };
  protected readonly email = signal('');
  protected readonly isMailTouched = signal(false);
  /** The address or number, once it is valid. With another one, the lookup and whom it found count no more. */
  protected readonly wanted = computed(() => (EMAIL.test(this.email()) ? this.email() : this.phoneField()?.phone()));
  protected readonly isApiCall = linkedSignal({ source: this.wanted, computation: () => false });
  /** Null when the lookup found nobody. */
  protected readonly foundUser = linkedSignal({
    source: this.wanted,
    computation: (): DirectoryEntry | null | undefined => undefined,
  });

  protected async search(): Promise<void> {
    const wanted = this.wanted();
    if (!wanted || this.isApiCall()) return;
    this.isApiCall.set(true);
    const answer = await this.userService.getUserByPhoneOrEmail(
      this.searchType() === 'email' ? { user_email: wanted } : { user_phone: wanted },
    );
    // Nobody can write to somebody unknown, and their first words follow the press on the row at once.
    if (answer) await this.userService.getUserDetails(answer.success.link_id);
    if (wanted !== this.wanted()) return;
    this.isApiCall.set(false);
    if (!answer) return this.foundUser.set(null);

    const { link_id: linkId, full_name, photo } = answer.success;
    const knownName = this.userService.getLinkedUsersDetails(linkId).find(({ fullName }) => fullName)?.fullName;
    const entry = this.entries.ofPerson({ linkId, fullName: knownName ?? full_name ?? null, photo: photo ?? null, phone: null });
    this.foundUser.set({ ...entry, detail: this.entries.phoneLine(wanted, linkId) });
  }
}
