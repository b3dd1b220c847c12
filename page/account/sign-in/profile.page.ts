import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { UserState } from '@core/state/user-state';
import { Avatar } from '@ui/avatar';
import { OverlayHandle } from '@ui/overlays';
import { firstValueFrom } from 'rxjs';
import { AccountDialogs } from '../dialogs/account-dialogs.service';
import { AlertType } from '../dialogs/alert-type';
import { bindDialogKeys } from '../dialogs/dialog-keys';
import { UserService } from '../directory/user.service';

const MOST_LETTERS = 25;

/** Lets the user confirm the display name, once after signing in. */
@Component({
  selector: 'app-profile-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <header class="vm-dialog__head"><h2 class="vm-dialog__title">Profile Info</h2></header>
    <div class="vm-dialog__body">
      <app-avatar size="lg" [name]="name()" [picture]="user()?.photo" />
      <label class="vm-field" [class.is-invalid]="isNameMissing()">
        <span class="vm-field__label">
          Name <span aria-hidden="true">{{ name().length }}/{{ longestName() }}</span>
        </span>
        <input
          #field
          dir="auto"
          required
          [maxLength]="longestName()"
          [value]="name()"
          (input)="typedName.set(field.value); isTouched.set(true)"
          (blur)="isTouched.set(true)"
        />
        <div class="vm-field__note" role="alert">{{ isNameMissing() ? 'Name is required' : '' }}</div>
      </label>
    </div>
    <footer class="vm-dialog__foot">
      <button type="button" class="vm-button vm-button--primary" aria-label="Next" [disabled]="!mayGoOn()" (click)="next()">
        @if (isSaving()) {
          <span class="vm-spin"></span>
        } @else {
          Next
        }
      </button>
    </footer>
  `,
  styles: `
    app-avatar {
      margin: 0 auto var(--vm-6);
    }
    .vm-field__note {
      min-height: 1lh;
    }
    button {
      min-width: 80px;
    }
  `,
})
export class ProfilePage {
  private readonly handle = inject(OverlayHandle);
  private readonly userService = inject(UserService);
  private readonly dialogs = inject(AccountDialogs);
  private readonly users = inject(UserState);
  private readonly logger = inject(LoggerService);

  /** The start-up asks for it until there is an answer. */
  protected readonly user = computed(() => this.users.getCurrentUserInfo());
  /** The back end may hold a longer one, which can stay. */
  protected readonly longestName = computed(() => Math.max(MOST_LETTERS, this.user()?.serverName?.length ?? 0));
  protected readonly typedName = signal<string | undefined>(undefined);
  protected readonly name = computed(() => this.typedName() ?? this.user()?.serverName ?? '');
  protected readonly isTouched = signal(false);
  protected readonly isSaving = signal(false);
  protected readonly isNameMissing = computed(() => this.isTouched() && !this.name().trim());
  protected readonly mayGoOn = computed(() => !!this.name().trim() && !this.isSaving());

  constructor() {
    this.dialogs.coverWhileOffline();
    bindDialogKeys({ Enter: () => void this.next() });
  }

  protected async next(): Promise<void> {
    if (!this.mayGoOn()) return;
    this.isSaving.set(true);
    try {
      await firstValueFrom(this.userService.updateUserProfile({ full_name: this.name().trim() }));
      await this.handle.dismiss();
    } catch (error) {
      this.logger.error('ProfilePage: the name was not saved', error);
      this.isSaving.set(false);
      await this.dialogs.alert(AlertType.genericError);
    }
  }
}
