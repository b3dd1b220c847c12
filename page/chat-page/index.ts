/** What the program's routes open. */
export { VelmoraPage } from './velmora.page';
