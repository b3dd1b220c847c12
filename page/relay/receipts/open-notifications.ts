import { Injectable } from '@angular/core';
import type { RelayJson } from '@core/records';

/** Some systems never take a notification down by themselves. */
const MAX_OPEN = 50;

/** The system notifications that are up, so that reading a message can take its notification down. */
@Injectable({ providedIn: 'root' })
export class OpenNotifications {
  private readonly notificationsMapByMessageId = new Map<string, { notification: Notification; message: RelayJson }>();

  add(message: RelayJson, notification: Notification): void {
    const open = this.notificationsMapByMessageId;
    this.close(message.messageId);
    if (open.size >= MAX_OPEN) this.close(open.keys().next().value!);
    open.set(message.messageId, { notification, message });
    notification.onclose = () => {
      if (open.get(message.messageId)?.notification === notification) open.delete(message.messageId);
    };
  }

  close(messageId: string): void {
    const entry = this.notificationsMapByMessageId.get(messageId);
    this.notificationsMapByMessageId.delete(messageId);
    entry?.notification.close();
  }

  /** Gives the messages whose notifications it closed. */
  closeWhere(test: (message: RelayJson) => boolean): RelayJson[] {
    const messages = [...this.notificationsMapByMessageId.values()].map(({ message }) => message).filter(test);
    for (const { messageId } of messages) this.close(messageId);
    return messages;
  }
}
