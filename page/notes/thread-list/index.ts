/** Apart from the rest of the notes, so that it is loaded only when a list is opened. */
export { ThreadListComponent } from './thread-list.component';
