import { ipcMain, type IpcMainEvent, type IpcMainInvokeEvent } from 'electron';
import type { BlockingMessages, PageMessages, Questions, ShellMessages } from '@core/records';
import type { BridgeBlockingMessages, BridgeMessages, BridgeQuestions } from '../rt/channel-table';
import { appInfo } from './app-info';
import { eLogger } from './logger';

type Heard = PageMessages & BridgeMessages;
type WaitedFor = BlockingMessages & BridgeBlockingMessages;
type Asked = Questions & BridgeQuestions;

/** The shell's end of the channels. It hears the program's own page in the main window, and nobody else. */
export const page = {
  /** Dropped when there is no window. */
  send: <Channel extends keyof ShellMessages>(channel: Channel, data: ShellMessages[Channel]): void => {
    const window = appInfo.focusWindow;
    if (window && !window.isDestroyed()) window.webContents.send(channel, data);
  },

  on<Channel extends keyof Heard>(channel: Channel, listener: (data: Heard[Channel]) => unknown): void {
    ipcMain.on(channel, (event, data: Heard[Channel]) => {
      if (isFromOwnPage(event)) listener(data);
    });
  },

  /** The page stands still until it has an answer, so it gets one whatever happens: null after a failure. */
  onBlocking<Channel extends keyof WaitedFor>(channel: Channel, answer: (data: WaitedFor[Channel]) => unknown): void {
    ipcMain.on(channel, (event, data: WaitedFor[Channel]) => {
      let value: unknown;
      try {
        if (isFromOwnPage(event)) value = answer(data);
      } catch (error) {
        eLogger.error(channel, error);
      }
      event.returnValue = value ?? null;
    });
  },

  handle<Channel extends keyof Asked>(
    channel: Channel,
    answer: (data: Asked[Channel]['data']) => Asked[Channel]['answer'] | Promise<Asked[Channel]['answer']>,
  ): void {
    ipcMain.handle(channel, (event, data: Asked[Channel]['data']) => {
      if (!isFromOwnPage(event)) throw new Error('Not allowed');
      return answer(data);
    });
  },
};

/** What a service needs of the link in order to answer. */
export type SendToPage = typeof page.send;

export function isOwnAddress(url: string): boolean {
  return url.startsWith(`${appInfo.customUrlScheme}://`);
}

/** Only the main window's top frame has the bridge. */
function isFromOwnPage({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent): boolean {
  const window = appInfo.focusWindow;
  const isMainWindow = !!window && !window.isDestroyed() && sender === window.webContents;
  return isMainWindow && senderFrame?.parent === null && isOwnAddress(senderFrame.url);
}
