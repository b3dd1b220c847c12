/** An entry of its own, so that the panel is loaded when it is first opened. */
export { ThreadInfoComponent } from './thread-info.component';
