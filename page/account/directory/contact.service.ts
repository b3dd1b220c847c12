import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { UserState } from '@core/state/user-state';
import { LoggerService } from '@core/logging/logger.service';
import {
  type ContactsPage,
  ContactType,
  type PhoneContact,
  QueryType,
  RelayMessageType,
  type RelayPayload,
  type Success,
} from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { PingPongService } from '@relay/connection/ping-pong.service';
import type { ContactDirectory } from '@relay/directory';
import { ConversationService } from '@relay/conversations/conversation.service';
import { BackendApi, path } from '../backend-api';
import { SyncProgress } from '../sync-progress';
import { UserRecords } from './user-records.service';

/** Learns whom the user knows: their registrations from the back end, and from the phone what the user calls them. */
@Injectable({ providedIn: 'root' })
export class ContactService implements ContactDirectory {
  private readonly api = inject(BackendApi);
  private readonly db = inject(DbOperationService);
  private readonly records = inject(UserRecords);
  private readonly progress = inject(SyncProgress);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly mqttConnector = inject(MqttConnectorService);
  private readonly pingPong = inject(PingPongService);
  private readonly conversationService = inject(ConversationService);
  private readonly logger = inject(LoggerService);

  private contactQueryMessageId: string | null = null;
  private contactResponseReceived = false;
  private hasWholeList = false;

  /** Fetches increments until one is empty. After a failure the next call goes on from the last that was stored. */
  async getContactsFromService(): Promise<void> {
    for (;;) {
      const { contacts, current_contact_version } = await this.getContactOfCurrentUser(this.db.holdings().contactVersion ?? 0);
      await this.records.takeAnswers(contacts, false);
      await this.db.versionTable.noteHoldings({ contactVersion: current_contact_version });
      this.progress.isServiceContactFetchingCompleted.set(true);
      if (contacts.length === 0) break;
    }
    this.hasWholeList = true;
  }

  /** Asks for the phone's address book. An answer to an earlier query no longer counts, unless this one only repeats it. */
  publishContactQueryToMobile(again = false): void {
    this.logger.log('ContactService: Publishing contact query to mobile');
    if (!again || !this.contactQueryMessageId) this.contactQueryMessageId = crypto.randomUUID();
    this.mqttConnector.publishToRelayUpstream({
      messageType: RelayMessageType.query,
      queryType: QueryType.contact,
      messageId: this.contactQueryMessageId,
      isLive: true,
    });
    this.pingPong.sendPing('query-for-contact');
  }

  /** Takes the answer to the open query, once. The phone's version has been checked before. */
  async processContactsQueryResponse(answer: RelayPayload): Promise<void> {
    if (answer.messageId !== this.contactQueryMessageId || this.contactResponseReceived) return;
    this.logger.log('ContactService: payload-has-arrived-for-contacts');
    if (answer.senderId !== this.users.getCurrentUserId()) return;
    this.contactResponseReceived = true;
    await this.processContactResponseFromMobile(Array.isArray(answer.payloads) ? (answer.payloads as PhoneContact[]) : []);
  }

  destroy(): void {
    this.contactQueryMessageId = null;
    this.contactResponseReceived = this.hasWholeList = false;
  }

  private async getContactOfCurrentUser(version: number): Promise<ContactsPage> {
    const { success } = await this.api.get<Partial<Success<Partial<ContactsPage>>>>(
      path`/v2/user/contacts?contact_version=${version}`,
    );
    const { contacts = [], current_contact_version } = success ?? {};
    if (current_contact_version == null) throw new Error('The answer holds no contact version');
    this.logger.log('ContactService: Contact list received from server', contacts.length, current_contact_version);
    return { contacts, current_contact_version };
  }

  /** The conversations are asked for afterwards, so that they come to bear these names. */
  private async processContactResponseFromMobile(entries: PhoneContact[]): Promise<void> {
    if (!this.hasWholeList)
      await this.getContactsFromService().catch((error: unknown) => this.logger.warn('ContactService: list not fetched', error));
    const contacts = entries.filter(({ hasInContact, isSignedUp }) => hasInContact === 1 && isSignedUp === 1);
    for (const { id, fullName } of contacts) this.conversations.getConversationById(id)?.initOrUpdate({ id, name: fullName });
    await this.records.updatePeople(
      contacts.map(({ id, fullName }) => [id, { fullName, hasInContact: 1, contactType: ContactType.contact }]),
    );
    // Names of people who are not known yet were lost, so the phone has to be asked again.
    this.contactResponseReceived = this.hasWholeList;
    await this.db.versionTable.noteHoldings({ hasContacts: this.hasWholeList });
    this.conversationService.publishConversationQueryToRelay();
  }
}
