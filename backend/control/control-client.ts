import type { Commands } from './commands';
import type { SwitchName, SwitchScope, SwitchValues } from './switches';
import type { LogEntry, PublicationEntry, RequestEntry } from './traffic-log';

type RemoteCommands = {
  [Name in Exclude<keyof Commands, 'switch' | 'reset'>]: (
    ...order: Parameters<Commands[Name]>
  ) => Promise<Awaited<ReturnType<Commands[Name]>>>;
};

/** A back end's control address, typed. See `Commands` and `SwitchValues` for what each does. */
export interface Control extends RemoteCommands {
  switch<Name extends SwitchName>(name: Name, value: SwitchValues[Name], scope?: SwitchScope): Promise<void>;
  reset(name?: SwitchName): Promise<void>;
  log(): Promise<LogEntry[]>;
  /** The requests of real desktops whose path holds that text. */
  requests(match?: string): Promise<RequestEntry[]>;
  /** The publications of anybody whose topic holds that text. */
  publications(match?: string): Promise<PublicationEntry[]>;
}

/** Works for a back end in this process and for one in another. */
export function connectControl(controlUrl: string): Control {
  async function call<Answer>(name: string, order?: object): Promise<Answer> {
    const response = await fetch(`${controlUrl}/${name}`, order && { method: 'POST', body: JSON.stringify(order) });
    const answer: unknown = await response.json();
    if (!response.ok) throw new Error(`The back end refused "${name}": ${(answer as Error).message}`);
    return answer as Answer;
  }

  const log = () => call<LogEntry[]>('log');
  const own: Omit<Control, keyof RemoteCommands> = {
    switch: (name, value, scope) => call('switch', { name, value, ...scope }),
    reset: (name) => call('reset', { name }),
    log,
    requests: async (match = '') =>
      (await log()).filter((entry) => entry.kind === 'request').filter(({ path, scripted }) => !scripted && path.includes(match)),
    publications: async (match = '') =>
      (await log()).filter((entry) => entry.kind === 'publication').filter(({ topic }) => topic.includes(match)),
  };
  return new Proxy(own as Control, {
    get(target, name) {
      // Whoever awaits or prints the client asks for these; they are no commands.
      if (typeof name === 'symbol' || name in target || name === 'then' || name === 'toJSON')
        return Reflect.get(target, name) as unknown;
      return (order: object = {}) => call(name, order);
    },
  });
}
