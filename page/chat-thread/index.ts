/** What the page may use of the chat column. */
export { ChatThreadComponent } from './chat-thread.component';
