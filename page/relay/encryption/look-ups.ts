import { inject, Injectable, Injector } from '@angular/core';
import type { User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { Directory } from '../directory';
import { RetryLater } from './retry-later';

/** What has arrived and needs an answer of the back end. */
export interface Asker {
  /** Its place among all questions and arrivals. */
  readonly since: number;
  /** The person in whose name it came, whether or not that is true. Nothing for what the back end or the own phone said. */
  readonly name?: string;
  /** Told before it waits for anything but this device. */
  waits(): void;
}

interface Question {
  /** Infinity while it has not gone out: it counts for all that come until then. */
  askedAt: number;
  isAnswered: boolean;
  answer?: Promise<unknown>;
}

const MOST_AT_ONCE = 2;
const MOST_REMEMBERED = 5000;

/**
 * The one place that asks the back end on behalf of what has arrived. An answer counts for everything that had arrived when its
 * question went out, so thousands of messages in one name cost two questions.
 *
 * Anybody can make up thousands of names. Each person who is known here therefore has a share of their own, all others have
 * one together, and in each the newest question comes first: who has flooded it before stands in nobody's way.
 */
@Injectable({ providedIn: 'root' })
export class LookUps {
  private readonly users = inject(UserState);
  private readonly injector = inject(Injector);

  private readonly questions = new Map<string, Question>();
  /** Those that have not gone out, by share. */
  private readonly shares = new Map<string | undefined, (() => void)[]>();
  private underWay = 0;
  private now = 0;

  /** For what arrives now. */
  asker(name?: string, waits: () => void = () => undefined): Asker {
    return { since: ++this.now, name, waits };
  }

  /** From memory if possible. */
  async user(id: string, asker: Asker): Promise<User | null> {
    return this.users.getUserFromState(id) ?? this.freshUser(id, asker);
  }

  /** Null when the account is gone. */
  freshUser(id: string, asker: Asker): Promise<User | null> {
    // Taken at the moment of use, since the directory needs the sessions, which need this.
    return this.ask(`user ${id}`, asker, () => this.injector.get(Directory).fetchUser(id));
  }

  /** Rejects with `RetryLater` when there is no answer. */
  ask<Answer>(key: string, asker: Asker, request: () => Promise<Answer>): Promise<Answer> {
    const last = this.questions.get(key);
    const counts = !!last && last.askedAt > asker.since;
    if (!counts || !last.isAnswered) asker.waits();
    if (counts) return last.answer as Promise<Answer>;

    const question: Question = { askedAt: Infinity, isAnswered: false };
    const answer = this.send(question, asker, request, last?.answer);
    question.answer = answer;
    this.questions.delete(key);
    this.questions.set(key, question);
    if (this.questions.size > MOST_REMEMBERED) this.questions.delete(this.questions.keys().next().value!);
    return answer;
  }

  private async send<Answer>(
    question: Question,
    asker: Asker,
    request: () => Promise<Answer>,
    last?: Promise<unknown>,
  ): Promise<Answer> {
    await last?.catch(() => undefined);
    await this.turnOf(asker);
    question.askedAt = ++this.now;
    try {
      return await request();
    } catch (cause) {
      question.askedAt = 0;
      throw new RetryLater('The back end could not be asked', { cause });
    } finally {
      question.isAnswered = true;
      this.underWay--;
      this.beginNext();
    }
  }

  private turnOf({ name }: Asker): Promise<void> {
    const share = name && !this.users.hasInUserState(name) ? '' : name;
    return new Promise((begin) => {
      const waiting = this.shares.get(share);
      if (waiting) waiting.push(begin);
      else this.shares.set(share, [begin]);
      this.beginNext();
    });
  }

  private beginNext(): void {
    const next = this.shares.entries().next().value;
    if (!next || this.underWay >= MOST_AT_ONCE) return;
    const [share, waiting] = next;
    this.underWay++;
    waiting.pop()!();
    // To the end of the round.
    this.shares.delete(share);
    if (waiting.length > 0) this.shares.set(share, waiting);
  }
}
