import { inject, Injectable } from '@angular/core';
import {
  MessagePayloadType,
  parseMqttTopic,
  type PendingReceipt,
  PendingTaskQuery,
  PersistentTopic,
  type RelayJson,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { PendingTasks } from '../connection/pending-tasks';
import { constructAckPayloadForMessage, type Identity } from './receipt-rules';

/** Tells the others what this device has received and what the user has read. */
@Injectable({ providedIn: 'root' })
export class ReceiptPublisher {
  private readonly users = inject(UserState);
  private readonly mqttConnectorService = inject(MqttConnectorService);
  private readonly pendingTasks = inject(PendingTasks);

  /** Not written down: the read receipt that follows says the same. */
  publishDelivered(message: RelayJson, me: Identity): void {
    const receipt = constructAckPayloadForMessage(message, MessagePayloadType.ackDeliver, me);
    for (const id of this.sendersSide(message)) {
      void this.mqttConnectorService.publishToPersistentClient(parseMqttTopic(PersistentTopic.delivered, id), receipt);
    }
  }

  /** Resolves once all is written down, and is repeated until it is confirmed. */
  publishRead(messages: readonly RelayJson[], me: Identity, alsoTo?: 'nobody'): Promise<void> {
    return this.pendingTasks.publishReceipts(this.readReceipts(messages, me, alsoTo));
  }

  /** For the senders and, unless these hear of it otherwise, for the user's other devices. */
  readReceipts(messages: readonly RelayJson[], me: Identity, alsoTo: 'ownDevices' | 'nobody' = 'ownDevices'): PendingReceipt[] {
    const ownDevices = alsoTo === 'ownDevices' ? this.devicesOf(me.linkId) : [];
    return messages.flatMap((message) => {
      const payload = constructAckPayloadForMessage(message, MessagePayloadType.ackRead, me);
      const targets = new Set([...ownDevices, ...(message.fromLinkId === me.linkId ? [] : this.sendersSide(message))]);
      targets.delete(me.userId);
      return [...targets].map((id): PendingReceipt => ({
        id: `${message.messageId}_${id}_${PendingTaskQuery.ackPublish}`,
        query: PendingTaskQuery.ackPublish,
        payload,
        topics: [parseMqttTopic(PersistentTopic.read, id)],
      }));
    });
  }

  private sendersSide({ groupId, conversationRefId }: RelayJson): string[] {
    return groupId ? [groupId] : this.devicesOf(conversationRefId);
  }

  /** The phone's user id is the link id, so the phone is reached even while its record is not in memory. */
  private devicesOf(linkId: string): string[] {
    return [...new Set([linkId, ...this.users.getLinkedUserIds(linkId)])];
  }
}
