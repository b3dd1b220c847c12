import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { type EncryptedInboxEnvelope, parseMqttTopic, type RelayJson, SignalErrorStatus } from '@core/records';
import { UserState } from '@core/state/user-state';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import type { Asker } from '../encryption/look-ups';
import { SignalError, SignalManagerService } from '../encryption/signal-manager.service';
import { KeyedQueue } from '../keyed-queue';

/** By user id. Each that is made uses up a key, and a reader looks only so many keys ahead. */
export type Copies = Map<string, Promise<EncryptedInboxEnvelope | RelayJson>>;

/** One copy of a message, for one device. */
export interface EncryptionJob {
  readonly userId: string;
  /** In wire form. */
  readonly relayJson: RelayJson;
  /** Empty for a one-to-one message. */
  readonly groupId: string;
  /** Aborted when the copy is no longer to leave. */
  readonly withdrawn: AbortSignal;
  /** For a message that is tried several times. */
  readonly copies?: Copies;
}

/** "failed" is worth another try later; "noRecipient" is not. */
export type CopyOutcome = 'confirmed' | 'failed' | 'noRecipient';

/** Sends copies to each device in the order in which they were queued. A device that must be looked up holds up no other. */
@Injectable({ providedIn: 'root' })
export class SequentialTaskService {
  private readonly signalManager = inject(SignalManagerService);
  private readonly connector = inject(MqttConnectorService);
  private readonly users = inject(UserState);
  private readonly logger = inject(LoggerService);

  /** By user id. */
  private readonly copies = new KeyedQueue();

  /** Resolves when the relay has confirmed the copy or the attempt is over. Never rejects. */
  async addSignalEncryptionJobToTaskQueue(job: EncryptionJob): Promise<CopyOutcome> {
    const { userId, withdrawn, copies } = job;
    try {
      const copying = copies?.get(userId) ?? this.copyFor(job);
      copies?.set(userId, copying);
      const settled = Promise.allSettled([copying]);
      // One that is made already waits for those before it.
      await this.copies.run(userId, () => settled);
      const copy = await copying;
      const isConfirmed = await this.connector.publishToPersistentClient(parseMqttTopic('inbox', userId), copy, withdrawn);
      return isConfirmed ? 'confirmed' : 'failed';
    } catch (error) {
      copies?.delete(userId);
      const cause = error instanceof SignalError ? (error.cause ?? error.status) : error;
      this.logger.error(`MessageSending:- no copy of ${job.relayJson.messageId} for ${userId}`, cause);
      return hasStatus(error, SignalErrorStatus.userNotFound) ? 'noRecipient' : 'failed';
    }
  }

  /** For an envelope inside another payload, such as the phone's history. The empty text when it cannot be read. */
  decrypt({ from, cipherType, msg, sessionId, messageId }: EncryptedInboxEnvelope, asker?: Asker): Promise<string> {
    return this.signalManager.decryptMessageAsync(from, { type: cipherType, body: msg }, sessionId, messageId, asker);
  }

  /** The envelope; for a device whose fresh record has no bundle, the record itself. */
  private async copyFor({ userId, relayJson, groupId }: EncryptionJob): Promise<EncryptedInboxEnvelope | RelayJson> {
    const record = { ...relayJson, conversationRefId: '' };
    try {
      const { type, body } = await this.signalManager.encryptMsg(userId, JSON.stringify(record));
      return {
        cipherType: type,
        forwarded: record.forwarded ?? false,
        from: this.users.getCurrentUserId(),
        fromLinkId: this.users.getCurrentUserLinkId(),
        sequenceId: record.sequenceId,
        groupId,
        messageId: record.messageId,
        msg: body,
        sessionId: this.users.getSignalDeviceId(),
        receivers: record.receivers ?? [],
      };
    } catch (error) {
      if (!hasStatus(error, SignalErrorStatus.preKeyNotFound)) throw error;
      this.logger.warn(`MessageSending:- ${userId} has no keys and gets ${record.messageId} unencrypted`);
      return record;
    }
  }
}

function hasStatus(error: unknown, status: SignalErrorStatus): boolean {
  return error instanceof SignalError && error.status === status;
}
