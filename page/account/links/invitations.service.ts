import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { UserState } from '@core/state/user-state';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays, Toasts } from '@ui/overlays';
import { GroupService } from '../directory/group.service';
import { UserService } from '../directory/user.service';
import { SharedUrlComponent } from './shared-url.component';

const DIALOG_ID = 'shared-url-modal';
const FAILED = 'Could not open the invitation';

@Injectable({ providedIn: 'root' })
export class Invitations {
  private readonly groupService = inject(GroupService);
  private readonly userService = inject(UserService);
  private readonly users = inject(UserState);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);
  private readonly logger = inject(LoggerService);

  /** Shows the group behind an invitation. Says so when the group cannot be fetched; nothing opens over another preview. */
  async openSharedUrlModal(shareId: string): Promise<void> {
    const summary = await this.groupService.getGroupInfoById(shareId);
    if (!summary) return this.toasts.presentToast(FAILED);
    try {
      const [isAlreadyMember, owner, convo] = await Promise.all([
        this.groupService.isAlreadyInGroup(summary.id, this.users.getCurrentUserId()),
        this.userService.getUserById(summary.owner),
        this.groupService.getConversationById(summary.id),
      ]);
      await this.keyboard.pause();
      if (this.overlays.isModalOpen(DIALOG_ID)) return;
      const inputs = { groupInfo: { ...summary, isAlreadyMember, shareUrl: shareId }, owner, convo };
      this.overlays.open(SharedUrlComponent, { id: DIALOG_ID, cssClass: 'share-url-modal', inputs });
    } catch (error) {
      this.logger.error('Invitations: the group could not be fetched', summary.id, error);
      this.toasts.presentToast(FAILED);
    }
  }
}
