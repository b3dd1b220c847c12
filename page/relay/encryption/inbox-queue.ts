import { DestroyRef, inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { type EncryptedInboxEnvelope, isJson, parseMqttTopic, tryParse } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { BehaviorSubject, scan, switchMap, tap } from 'rxjs';
import { isId } from '../record-shape';
import { retry } from '../retry';
import { type CipherMessage, isRefusal, ProtocolError } from '../signal';
import { type EntryContext, InboxJournal, type JournalEntry } from './inbox-journal';
import { LookUps } from './look-ups';
import { type Reading, SignalManagerService } from './signal-manager.service';
import { TimeSlices } from './time-slices';

export interface IncomingPayload {
  readonly topic: string;
  /** A JSON object; nothing else has been checked. */
  readonly payload: unknown;
  /** The decrypted text, when the payload is an envelope on the own inbox. */
  readonly plaintext?: string;
  /** Gives that text once the back end has told about the sender, who has been asked about already. */
  readonly decrypt?: () => Promise<string>;
  /** What it was postponed with, in this run or an earlier one. */
  readonly context?: EntryContext;
}

/**
 * Says that the payload has to wait for something else than this device, so that what comes after it is handled meanwhile. The
 * context is stored with the payload, and may be told again when it has changed.
 */
export type Postpone = (context?: EntryContext) => void;

export interface PayloadHandler {
  /** Resolves when all that the payload asks for is durable. The last payloads before the program ended may come again. */
  handle(incoming: IncomingPayload, postpone: Postpone): Promise<void>;
  /**
   * The id of a message that neither depends on other payloads nor changes them. A run of such messages is handled side by
   * side, so that their reads and writes can share transactions.
   */
  independentIdOf?(incoming: IncomingPayload): string | undefined;
  /** Told of each message that is lost for good, as it came. Resolves when that is noted. */
  missed(payload: object, context?: EntryContext): Promise<void>;
}

type Payload = Record<string, unknown>;
type Sealed = [userId: string, deviceId: number, message: CipherMessage];

interface Outcome {
  readonly error?: unknown;
}

/** An entry that has been parsed and, as far as that worked, decrypted. Nothing has changed yet. */
interface Opened {
  entry: JournalEntry;
  readonly incoming: IncomingPayload & { payload: Payload };
  reading?: Reading;
  readonly independentId?: string;
  readonly failure?: Outcome;
}

const MOST_SIDE_BY_SIDE = 32;

/**
 * Works off the journal in the order of arrival: decrypts an entry on a copy of the session, waits for the
 * handler, and only then lets the session move on and the entry go. Ending the program at any moment loses nothing.
 */
@Injectable({ providedIn: 'root' })
export class InboxQueue {
  private readonly journal = inject(InboxJournal);
  private readonly signalManager = inject(SignalManagerService);
  private readonly lookUps = inject(LookUps);
  private readonly slices = inject(TimeSlices);
  private readonly users = inject(UserState);
  private readonly db = inject(DbOperationService);
  private readonly logger = inject(LoggerService);

  /** Whether what is taken in now was written while this computer was off, asleep or cut off, so that nobody could watch it come. */
  readonly isCatchingUp$ = new BehaviorSubject(true);

  private handler?: PayloadHandler;
  private waiting: JournalEntry[] = [];
  /** An earlier run may have left entries, which come first. */
  private mustReadJournal = false;
  /** The work on entries that others have gone past. */
  private readonly postponed = new Map<Opened, Promise<void>>();
  private isWorking = false;
  private lastWork = Promise.resolve();
  private readonly leave = (error: unknown) => this.logger.error('InboxQueue: an entry is left for the next start', error);

  constructor() {
    this.journal.appended$.subscribe((entry) => {
      if (!this.handler) return;
      if (!this.mustReadJournal) this.waiting.push(entry);
      this.work();
    });
    this.journal.backlog$
      .pipe(
        tap(() => this.isCatchingUp$.next(true)),
        // One may begin in the middle of another.
        scan((all, handedOver) => all.then(() => handedOver), Promise.resolve()),
        switchMap((all) => all.then(() => this.caughtUp())),
      )
      .subscribe(() => this.isCatchingUp$.next(false));
    inject(DestroyRef).onDestroy(() => this.stop());
  }

  /** Begins with what an earlier run left. */
  start(handler: PayloadHandler): void {
    this.handler = handler;
    this.mustReadJournal = true;
    this.work();
  }

  /** The entries in hand are finished; all others stay in the journal. */
  stop(): void {
    this.handler = undefined;
    this.waiting = [];
  }

  /** Whether a group's event, or any other, has arrived and has yet to have its turn. */
  hasWaitingEvents(): boolean {
    return this.waiting.some(({ topic }) => topic.endsWith('/events'));
  }

  /**
   * Settles when everything that has arrived is taken in, or postponed. What comes meanwhile counts too, since the relay hands over
   * its backlog bit by bit.
   */
  async caughtUp(): Promise<void> {
    // What arrives while the journal is being opened is not in the queue yet.
    await this.journal.ready().catch(() => undefined);
    while (this.isWorking) await this.lastWork;
  }

  /** The same, and what was postponed in this conversation is taken in as well. */
  async idle(conversationId: string): Promise<void> {
    await this.caughtUp();
    // Not for those that come later: strangers could go on for ever.
    const postponed = [...this.postponed].filter(([{ entry }]) => entry.context?.conversationId === conversationId);
    await Promise.all(postponed.map(([, work]) => work));
  }

  private work(): void {
    if (this.isWorking) return;
    this.isWorking = true;
    this.lastWork = this.workOff();
  }

  private async workOff(): Promise<void> {
    try {
      while (this.handler) {
        if (this.mustReadJournal) await this.readJournal();
        else if (this.waiting.length > 0) await this.takeInNext(this.handler).catch(this.leave);
        else break;
      }
      this.journal.write();
    } finally {
      this.isWorking = false;
    }
  }

  private async readJournal(): Promise<void> {
    await retry(
      () => this.journal.open(),
      (error) => this.logger.error('InboxQueue: the journal cannot be read', error),
    );
    const postponedIds = new Set([...this.postponed.keys()].map(({ entry }) => entry.id));
    this.waiting = this.journal.entries().filter(({ id }) => !postponedIds.has(id));
    this.mustReadJournal = false;
    if (this.journal.removeUnreadable() > 0)
      await this.db.versionTable.noteHoldings({ hasMissedMessages: true }).catch(this.leave);
  }

  private async takeInNext(handler: PayloadHandler): Promise<void> {
    const run = await this.openNextRun(handler);
    const outcomes = await Promise.all(run.map((opened) => this.begin(opened, handler)));
    for (const [index, outcome] of outcomes.entries()) if (outcome) await this.settle(run[index], outcome, handler);
  }

  /** Nothing when the entry is postponed, and settled later. */
  private async begin(opened: Opened, handler: PayloadHandler): Promise<Outcome | undefined> {
    if (opened.failure) return opened.failure;
    const { result, rest } = await untilItWaits<Outcome>((waits) => {
      const postpone: Postpone = (context) => {
        this.keepForLater(opened, context);
        waits();
      };
      return handler.handle(opened.incoming, postpone).then(
        () => ({}),
        (error: unknown) => ({ error }),
      );
    });
    if (result) return result;
    const settling = rest.then((outcome) => this.settle(opened, outcome, handler)).catch(this.leave);
    const release = () => {
      this.postponed.delete(opened);
      // Writes the removal once nothing else is left to do.
      this.work();
    };
    this.postponed.set(opened, settling.then(release));
    return undefined;
  }

  /** The next entry alone, or all independent messages that follow each other. */
  private async openNextRun(handler: PayloadHandler): Promise<Opened[]> {
    const { waiting } = this;
    const run = new Map<string, Opened>();
    const lastReadings = new Map<string, Reading>();
    while (waiting.length > 0 && run.size < MOST_SIDE_BY_SIDE) {
      const opened = await this.open(waiting[0], handler, lastReadings);
      const id = opened?.independentId;
      if (opened && run.size > 0 && (!id || run.has(id))) break;
      waiting.shift();
      if (opened && !id) return [opened];
      if (opened && id) run.set(id, opened);
    }
    return [...run.values()];
  }

  /** Nothing for an entry that is done with. */
  private async open(
    entry: JournalEntry,
    handler: PayloadHandler,
    lastReadings: Map<string, Reading>,
  ): Promise<Opened | undefined> {
    if (!this.journal.has(entry)) return undefined;
    const { topic, plaintext, context } = entry;
    const payload = await this.slices.run(() => tryParse(entry.text).value);
    if (!isJson(payload)) {
      this.logger.warn(`InboxQueue: dropped a publication on ${topic} that is no record`);
      this.journal.remove(entry);
      return undefined;
    }
    try {
      const isSealed = plaintext === undefined && this.isOwnEnvelope(topic, payload);
      const { result: reading, rest } = isSealed
        ? await untilItWaits((waits) => this.read(payload, lastReadings, waits))
        : { result: undefined };
      const incoming: Opened['incoming'] = {
        ...{ topic, payload, context, plaintext: plaintext ?? reading?.plaintext },
        ...(rest && { decrypt: async () => (opened.reading = await rest).plaintext }),
      };
      const opened: Opened = { entry, reading, incoming, independentId: handler.independentIdOf?.(incoming) };
      return opened;
    } catch (error) {
      return { entry, failure: { error }, incoming: { topic, payload } };
    }
  }

  /**
   * Stores a postponed entry in its deciphered form. Later entries move the session on meanwhile, and a session keeps the keys to only
   * a few earlier messages.
   */
  private keepForLater(opened: Opened, context?: EntryContext): void {
    const { entry, reading } = opened;
    if (!this.journal.has(entry) || (!reading && !context)) return;
    opened.entry = { ...entry, ...(reading && { plaintext: reading.plaintext }), ...(context && { context }) };
    this.journal.update(opened.entry);
    opened.reading = undefined;
    void reading?.keep();
  }

  private async settle({ entry, reading, incoming }: Opened, { error }: Outcome, handler: PayloadHandler): Promise<void> {
    const { topic, payload } = incoming;
    const isLost = error !== undefined && !(await this.isRepeat(payload, error));
    // The journal is emptied at logout, and nothing may be written after that.
    if (isLost && this.journal.has(entry)) {
      this.logger.error(`InboxQueue: ${idOf(payload['messageId'] ?? payload['id'])} on ${topic} could not be taken in`, error);
      if (topic.endsWith('inbox')) await handler.missed(payload, entry.context);
    }
    await this.slices.run(() => {
      if (!this.journal.has(entry)) return;
      this.journal.remove(entry);
      return reading?.keep();
    });
  }

  private isOwnEnvelope(topic: string, payload: Payload): boolean {
    return payload['cipherType'] != null && topic === parseMqttTopic('inbox', this.users.getCurrentUserId());
  }

  private async read(payload: Payload, lastReadings: Map<string, Reading>, waits: () => void): Promise<Reading> {
    const sealed = sealedIn(payload);
    const device = `${sealed[0]} ${sealed[1]}`;
    const asker = this.lookUps.asker(idOf(payload['fromLinkId']), waits);
    const reading = await this.signalManager.read(...sealed, lastReadings.get(device), asker);
    lastReadings.set(device, reading);
    return reading;
  }

  /**
   * A very late repeat is no longer recognised by its session, but its message is stored. From a device whose key is unknown it
   * can as well be a change to that message.
   */
  private async isRepeat({ messageId }: Payload, error: unknown): Promise<boolean> {
    if (isRefusal(error, 'repeated')) return true;
    if (isRefusal(error, 'identity-changed')) return false;
    return error instanceof ProtocolError && typeof messageId === 'string' && !!(await this.db.messageTable.getById(messageId));
  }
}

/** The result of the work, or what is left of it as soon as it says that it waits. */
async function untilItWaits<Result>(
  work: (waits: () => void) => Promise<Result>,
): Promise<{ result: Result; rest?: undefined } | { result?: undefined; rest: Promise<Result> }> {
  let waits!: () => void;
  const waiting = new Promise<void>((resolve) => (waits = resolve));
  const rest = work(waits);
  rest.catch(() => undefined);
  return Promise.race([rest.then((result) => ({ result })), waiting.then(() => ({ rest }))]);
}

function sealedIn(envelope: Payload): Sealed {
  const { from, sessionId, cipherType, msg } = envelope as Partial<Record<keyof EncryptedInboxEnvelope, unknown>>;
  if (!isId(from) || typeof msg !== 'string' || !Number.isInteger(sessionId)) throw new ProtocolError('malformed');
  return [from, Number(sessionId), { type: Number(cipherType), body: msg }];
}

/** An id from outside, fit for a log line. */
function idOf(value: unknown): string {
  return typeof value === 'string' ? value.slice(0, 64) : '';
}
