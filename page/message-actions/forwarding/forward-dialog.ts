import { inject, Injectable } from '@angular/core';
import type { ConversationRecord, RelayJson } from '@core/records';
import { Overlays } from '@ui/overlays';
import { ForwardModalComponent } from './forward-modal.component';

export type ForwardOperation = 'forward' | 'share' | 'select';

export interface ForwardModalResult {
  /** With a person it may not exist yet, unless a message was forwarded there. */
  conversation: ConversationRecord;
  /** Of "share": the message's file, for that conversation's composer. */
  file?: File;
}

const MODAL_ID = 'forward-modal';
const LABELS = { forward: 'Forward to', share: 'Share with', select: 'Choose a conversation' };

/** Opens the dialog in which one conversation or person is picked. */
@Injectable({ providedIn: 'root' })
export class ForwardDialog {
  private readonly overlays = inject(Overlays);

  /** Gives nothing when the dialog was closed without a pick. After "forward" the message is on its way already. */
  open(operationType: 'select'): Promise<ForwardModalResult | undefined>;
  open(operationType: 'forward' | 'share', message: RelayJson): Promise<ForwardModalResult | undefined>;
  async open(operationType: ForwardOperation, message?: RelayJson): Promise<ForwardModalResult | undefined> {
    if (this.overlays.isModalOpen(MODAL_ID)) return undefined;
    const dialog = this.overlays.open<ForwardModalResult>(ForwardModalComponent, {
      id: MODAL_ID,
      ariaLabel: LABELS[operationType],
      inputs: { operationType, message },
    });
    return (await dialog.didDismiss).data;
  }
}
