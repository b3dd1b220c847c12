import type { Answers, BlockingMessages, PageMessages } from './channels';
import type { Environment } from './environment';

/** What the shell places in the page's window before the first script runs. */
export interface ShellGlobals {
  readonly environment: Environment;
  readonly bridge: Bridge;
}

export interface Bridge {
  send<Channel extends keyof PageMessages>(channel: Channel, data: PageMessages[Channel]): void;
  sendSync<Channel extends keyof BlockingMessages>(channel: Channel, data: BlockingMessages[Channel]): unknown;
  invoke<Channel extends keyof Answers>(channel: Channel): Promise<Answers[Channel] | undefined>;
}
