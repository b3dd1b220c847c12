import { ChangeDetectionStrategy, Component, computed, inject, output } from '@angular/core';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { PhotoChooser } from '@groups';
import { EditableText } from '@ui/editable-text/editable-text';
import { OwnProfile } from './own-profile';
import { SidePageComponent } from './side-page.component';

/** Shows and changes what others see of the person: photo, name and announcement. */
@Component({
  selector: 'user-profile',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [EditableText, PhotoChooser, SidePageComponent],
  templateUrl: './user-profile.component.html',
  styles: 'app-photo-chooser { margin: var(--vm-2) 0 var(--vm-6); }',
})
export class UserProfileComponent {
  readonly back = output();

  protected readonly profile = inject(OwnProfile);
  /** The account's number with its plus, or its e-mail address. */
  protected readonly phoneOrEmail = computed(() => this.profile.userInfo()?.phone?.replace(/^\+?(\d+)$/, '+$1'));

  private readonly dialogs = inject(AccountDialogs);

  constructor() {
    void this.profile.load();
  }

  protected async offerToSave(label: 'name' | 'announcement', text: string): Promise<void> {
    if (await this.dialogs.offerToSave(label)) await (label === 'name' ? this.profile.rename(text) : this.profile.announce(text));
  }
}
