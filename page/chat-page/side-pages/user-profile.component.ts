import { ChangeDetectionStrategy, Component, computed, inject, output } from '@angular/core';
import { PhotoChooser } from '@groups';
import { EditableText } from '@ui/editable-text/editable-text';
import { OwnProfile } from './own-profile';
import { SidePageComponent } from './side-page.component';

/** Shows and changes what others see of the person: photo, name and announcement. */
@Component({
  selector: 'user-profile',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [EditableText, PhotoChooser, SidePageComponent],
  providers: [OwnProfile],
  templateUrl: './user-profile.component.html',
  styles: 'app-photo-chooser { margin: var(--vm-2) 0 var(--vm-6); }',
})
export class UserProfileComponent {
  readonly back = output();

  protected readonly profile = inject(OwnProfile);
  /** The account's number with its plus, or its e-mail address. */
  protected readonly phoneOrEmail = computed(() => this.profile.userInfo()?.phone?.replace(/^\+?(\d+)$/, '+$1'));

  constructor() {
    void this.profile.load();
  }
}
