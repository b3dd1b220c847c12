import type { DevToolsSession } from '../browser/devtools-pipe';
import { recorded } from '../recorded';

const MOST_KEPT = 100;

/** Nobody has the developer tools open here, so what goes wrong in the page is told on the terminal. */
export function reportPageErrors(session: DevToolsSession): void {
  const keep = (text: string) => {
    if (recorded.pageErrors.length < MOST_KEPT) recorded.pageErrors.push(text);
  };
  const report = (text: string) => {
    console.error('In the page:', text);
    keep(text);
  };
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) => report(exception?.description ?? text));
  session.on('Runtime.consoleAPICalled', ({ type, args }) => {
    if (type === 'error') report(args.map(({ description, value }) => description ?? String(value)).join(' '));
  });
  // Any message can name an address that is refused, and says nothing to whoever reads the terminal.
  session.on('Log.entryAdded', ({ entry: { level, text } }) => {
    if (level === 'error' && text.includes('Content Security Policy')) keep(text);
  });
}
