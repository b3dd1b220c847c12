import { HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable, Injector } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import type { User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { Directory } from '../directory';
import { retry } from '../retry';

/** What has arrived and needs an answer of the back end. */
export interface Asker {
  /** Its place among all questions and arrivals. */
  readonly since: number;
  /** The person in whose name it came, whether or not that is true. Nothing for what the back end or the own phone said. */
  readonly name?: string;
  /** Told whenever it has to wait for anything but this device. No answer reaches it before this resolves. */
  waits(): unknown;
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
 * The one place that asks the back end on behalf of what has arrived, until there is an answer. It counts for everything that had
 * arrived when its question went out, so thousands of messages in one name cost two questions.
 *
 * Anybody can make up thousands of names. Each person who is known here therefore has a queue of their own, all others have
 * one together, and in each the newest question comes first: who has flooded it before stands in nobody's way.
 */
@Injectable({ providedIn: 'root' })
export class LookUps {
  private readonly users = inject(UserState);
  private readonly logger = inject(LoggerService);
  private readonly injector = inject(Injector);

  private readonly questions = new Map<string, Question>();
  /** Those that have not gone out, by name. */
  private readonly pending = new Map<string | undefined, (() => void)[]>();
  private underWay = 0;
  private now = 0;

  /** For what arrives now. */
  asker(name?: string, waits: Asker['waits'] = () => undefined): Asker {
    return { since: ++this.now, name, waits };
  }

  /** From memory if possible. */
  async user(id: string, asker: Asker): Promise<User | null> {
    const answer = await this.freshUser(id, asker, () => this.users.hasInUserState(id));
    return answer ?? this.users.getUserFromState(id) ?? null;
  }

  /** The id itself when nobody is found. */
  async linkIdOf(userId: string, asker: Asker): Promise<string> {
    return (await this.user(userId, asker))?.linkId ?? userId;
  }

  /** Null when the account is gone, or never was. */
  freshUser(id: string, asker: Asker, isSettled?: () => boolean): Promise<User | null | undefined> {
    const request = () =>
      // Taken at the moment of use, since the directory needs the sessions, which need this.
      this.injector
        .get(Directory)
        .fetchUser(id)
        .catch((error: unknown) => {
          if (this.users.hasInUserState(id)) throw error;
          // Anybody can make up an id of which the back end won't speak. What came under it counts once the own phone has it.
          return unlessItIsGone(error) ?? null;
        });
    return this.ask(`user ${id}`, asker, request, isSettled);
  }

  /** Nothing once the question has settled itself, perhaps by the answer to an earlier one. */
  async ask<Answer>(
    key: string,
    asker: Asker,
    request: () => Promise<Answer>,
    isSettled = () => false,
  ): Promise<Answer | undefined> {
    while (!isSettled()) {
      const last = this.questions.get(key);
      const question = last && (!last.isAnswered || last.askedAt > asker.since) ? last : this.put(key, asker, request);
      if (!question.isAnswered) await Promise.all([question.answer, asker.waits()]);
      if (question.askedAt > asker.since) return question.answer as Promise<Answer>;
    }
    return undefined;
  }

  private put(key: string, { name }: Asker, request: () => Promise<unknown>): Question {
    const question: Question = { askedAt: Infinity, isAnswered: false };
    const attempt = async () => {
      await this.turnOf(name);
      question.askedAt = ++this.now;
      return request().finally(() => {
        this.underWay--;
        this.beginNext();
      });
    };
    question.answer = retry(attempt, (error) => {
      question.askedAt = Infinity;
      this.logger.warn(`LookUps: no answer yet about ${key}`, error);
    }).finally(() => (question.isAnswered = true));
    this.questions.delete(key);
    this.questions.set(key, question);
    if (this.questions.size > MOST_REMEMBERED) this.questions.delete(this.questions.keys().next().value!);
    return question;
  }

  private turnOf(name: string | undefined): Promise<void> {
    const queue = name && !this.users.hasInUserState(name) ? '' : name;
    return new Promise((begin) => {
      const waiting = this.pending.get(queue) ?? [];
      waiting.push(begin);
      this.pending.set(queue, waiting);
      this.beginNext();
    });
  }

  private beginNext(): void {
    const next = this.pending.entries().next().value;
    if (!next || this.underWay >= MOST_AT_ONCE) return;
    const [queue, waiting] = next;
    this.underWay++;
    waiting.pop()!();
    // To the end of the round.
    this.pending.delete(queue);
    if (waiting.length > 0) this.pending.set(queue, waiting);
  }
}

/** For a question about a group or a person: nothing when there is none that the account may see. Whatever else fails is asked again. */
export function unlessItIsGone(error: unknown): undefined {
  if (!(error instanceof HttpErrorResponse) || ![400, 403, 404].includes(error.status)) throw error;
}
