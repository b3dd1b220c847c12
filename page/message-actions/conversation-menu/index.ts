/** What the other features may use of this one. */
export { ChatDeleteService } from './chat-delete.service';
export { ColumnSwitches } from './column-switches';
export { ConversationMenu } from './conversation-menu';
export { ThreadMenu } from './thread-menu';
export { type ChatDeleteChoice, ChatDeleteModalComponent } from './chat-delete-modal.component';
