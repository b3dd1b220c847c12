import { inject, Injectable } from '@angular/core';
import { DbOperationService } from '@db/db-operation.service';
import { ChatThreadState, ColumnScroll, MessageHighlights, MessagePaging, MessageWindow } from '../core';

/** Brings one message of the column to the middle of the screen. */
@Injectable()
export class MessageJump {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly paging = inject(MessagePaging);
  private readonly highlights = inject(MessageHighlights);
  private readonly messageTable = inject(DbOperationService).messageTable;

  private jumps = 0;

  /** Loads the page around the message when it is not in the window. False when it can't be shown here. */
  async scrollToMessage(messageId: string, { highlight = true } = {}): Promise<boolean> {
    const [isSameSwitch, jump] = [this.state.sameSwitch(), ++this.jumps];
    const isCurrent = () => isSameSwitch() && jump === this.jumps;
    await this.paging.idle();
    if (this.window.indexOf(messageId) < 0) {
      const target = await this.messageTable.getById(messageId);
      if (!target || !isCurrent() || !this.window.belongsHere(target)) return false;
      if (!(await this.paging.loadMessageWithPageFromDB(target))) return false;
    } else {
      await this.scroll.rendered();
      const row = this.scroll.elementOf(messageId);
      if (!row || !isCurrent()) return false;
      this.scroll.centerElementWithoutAnimation(row);
    }
    if (highlight) this.highlights.highlightMessage(messageId, { persist: false });
    return true;
  }
}
