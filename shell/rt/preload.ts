/** Runs before the page, in a world of its own, and gives it its only ways to the shell. */
import { contextBridge, ipcRenderer, webFrame, webUtils } from 'electron';
import type { Bridge, ReplyHandle, SpellChecker } from '@core/records';
import { asked, blocking, toPage, toShell } from './channel-table';

const reply: ReplyHandle = {
  send(channel, ...[data]) {
    // A channel missing from the table is dropped without a word; a message without data goes out
    // as an empty object.
    if (toShell.has(channel)) ipcRenderer.send(channel, data ?? {});
  },
};

const bridge: Bridge = {
  ...reply,
  sendSync: (channel, data) => (blocking.has(channel) ? (ipcRenderer.sendSync(channel, data) as unknown) : undefined),
  invoke: (channel, ...[data]) =>
    asked.has(channel) ? ipcRenderer.invoke(channel, data ?? {}) : Promise.reject(new Error(`No channel "${channel}"`)),
  on(channel, listener) {
    if (!toPage.has(channel)) return;
    ipcRenderer.on(channel, (_, data) => {
      // What a listener throws is logged here and goes no further.
      try {
        listener(reply, data as never);
      } catch (error) {
        console.error(error);
      }
    });
    // Sent after the listener is in place, so that a link sent in answer finds it; and directly,
    // since `toShell` does not hold this channel.
    if (channel === 'share-url') ipcRenderer.send('bridge:listening-for-links');
  },
  getPathForFile: (file) => Promise.resolve(webUtils.getPathForFile(file as File)),
  shell: {
    openExternal: (address) => ipcRenderer.invoke('bridge:open-external', address),
    openPath: (path) => ipcRenderer.invoke('bridge:open-path', path),
  },
  protectedStorage: {
    read: () => ipcRenderer.sendSync('bridge:read-secrets') as Record<string, string>,
    write(items) {
      // The call waits for the answer, so a failed write reaches the caller as an exception.
      if (!ipcRenderer.sendSync('bridge:write-secrets', items)) throw new Error('Protected storage could not be written');
    },
  },
};

const spellChecker: SpellChecker = {
  isWordMisspelled: (word) => webFrame.isWordMisspelled(word),
  getSpellCheckerSuggestions: (word) => webFrame.getWordSuggestions(word),
};

// Blocks until the shell has answered, so the page's scripts find `environment` in place when they
// start.
contextBridge.exposeInMainWorld('environment', ipcRenderer.sendSync('bridge:start'));
contextBridge.exposeInMainWorld('bridge', bridge);
contextBridge.exposeInMainWorld('spellChecker', spellChecker);
