export interface RequestEntry {
  kind: 'request';
  method: string;
  /** Below the API's base, with the query. */
  path: string;
  /** 0 when no answer was given. */
  status: number;
  userId?: string;
  /** Made by a scripted phone or person. */
  scripted: boolean;
}

export interface PublicationEntry {
  kind: 'publication';
  topic: string;
  /** The publishing device's user id, or "backend". */
  client: string;
  payload: string;
  scripted: boolean;
  refused: boolean;
}

export interface ObjectEntry {
  kind: 'object';
  fileId: string;
  size: number;
  /** Base64 of its beginning, to search for readable text. */
  head: string;
}

export type LogEntry = RequestEntry | PublicationEntry | ObjectEntry;

/** Enough for any test; a back end that runs for weeks must not grow without end. */
const CAPACITY = 100_000;

/** Everything that passed, in order, without tokens and passwords. */
export class TrafficLog {
  private kept: LogEntry[] = [];

  get entries(): readonly LogEntry[] {
    return this.kept;
  }

  add(entry: LogEntry): void {
    if (this.kept.push(entry) > CAPACITY) this.kept = this.kept.slice(CAPACITY / 2);
  }

  clear(): void {
    this.kept = [];
  }
}
