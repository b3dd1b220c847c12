import type { BlockingMessages, PageMessages, Questions, ShellMessages } from './channels';
import type { Environment } from './environment';

/** What the shell places in the page's window before the first script runs. */
export interface ShellGlobals {
  readonly environment: Environment;
  readonly bridge: Bridge;
  readonly spellChecker: SpellChecker;
}

type DataArgument<Data> = undefined extends Data ? [data?: Data] : [data: Data];

/** A listener's way to answer on the same link. */
export interface ReplyHandle {
  send<Channel extends keyof PageMessages>(channel: Channel, ...data: DataArgument<PageMessages[Channel]>): void;
}

export interface Bridge extends ReplyHandle {
  sendSync<Channel extends keyof BlockingMessages>(channel: Channel, data: BlockingMessages[Channel]): unknown;
  /** Outside the shell there is no answer. */
  invoke<Channel extends keyof Questions>(
    channel: Channel,
    ...data: DataArgument<Questions[Channel]['data']>
  ): Promise<Questions[Channel]['answer'] | undefined>;
  /** The listener stays for the life of the page. */
  on<Channel extends keyof ShellMessages>(
    channel: Channel,
    listener: (reply: ReplyHandle, data: ShellMessages[Channel]) => void,
  ): void;
  /** Where a chosen or dropped file lies on the disk; the empty text when it has no known place. */
  getPathForFile(file: Blob): Promise<string>;
  /** Absent outside the shell. */
  readonly shell?: {
    /** Opens http, https and mailto addresses in the system's program for them, and no others. */
    openExternal(address: string): Promise<void>;
    /** Opens a document, and the folder of what might be a program. Gives an error text, empty when that was done. */
    openPath(path: string): Promise<string>;
  };
  /** Absent outside the shell. `write` replaces everything; it returns when that is on the disk, or throws. */
  readonly protectedStorage?: {
    read(): Record<string, string>;
    write(items: Record<string, string>): void;
  };
}

export interface SpellChecker {
  isWordMisspelled(word: string): boolean;
  getSpellCheckerSuggestions(word: string): string[];
}
