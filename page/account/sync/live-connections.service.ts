import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { CentrifugalService } from '@relay/connection/centrifugal.service';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { NotificationService } from '@relay/notifications/notification.service';
import { AiHandOff } from '@relay/outgoing/ai-hand-off';
import { PendingTaskReplay } from '@relay/outgoing/pending-task-replay';
import { ConversationService } from '@relay/conversations/conversation.service';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { retry } from '@relay/retry';
import { AuthService } from '../auth/auth.service';
import { ContactService } from '../directory/contact.service';
import { GroupMemberSyncService } from '../directory/group-member-sync.service';
import { UserService } from '../directory/user.service';
import { PhoneQueries } from './phone-queries.service';

/** Starts and stops the connections of a session, with the services that work off what arrives on them. */
@Injectable({ providedIn: 'root' })
export class LiveConnections {
  private readonly mqttConnector = inject(MqttConnectorService);
  private readonly centrifugal = inject(CentrifugalService);
  private readonly payloadProcessor = inject(PayloadProcessorService);
  private readonly pendingTaskReplay = inject(PendingTaskReplay);
  private readonly messageInfo = inject(MessageInfoService);
  private readonly messageThreads = inject(MessageThreadService);
  private readonly aiHandOff = inject(AiHandOff);
  private readonly notifications = inject(NotificationService);
  private readonly conversationService = inject(ConversationService);
  private readonly contactService = inject(ContactService);
  private readonly memberSync = inject(GroupMemberSyncService);
  private readonly phoneQueries = inject(PhoneQueries);
  private readonly userService = inject(UserService);
  private readonly auth = inject(AuthService);
  private readonly logger = inject(LoggerService);

  private isRunning = false;

  /** Needs the stored users and conversations in memory. The listeners come first: the relay's queue arrives at once. */
  start(): void {
    if (this.isRunning) return;
    this.isRunning = true;
    this.messageInfo.subcriptions();
    this.messageThreads.init();
    this.aiHandOff.init();
    this.pendingTaskReplay.init();
    this.payloadProcessor.init();
    this.memberSync.init();
    this.mqttConnector.init();
    void this.initiateCentrifugeService();
  }

  stop(): void {
    this.isRunning = false;
    this.phoneQueries.stop();
    const services = [
      this.mqttConnector,
      this.centrifugal,
      this.payloadProcessor,
      this.pendingTaskReplay,
      this.messageInfo,
      this.messageThreads,
      this.aiHandOff,
      this.notifications,
      this.conversationService,
      this.contactService,
      this.memberSync,
    ];
    for (const service of services) service.destroy();
  }

  /** Until the back end gives the address and the token, those of the last run serve, if there are any. */
  private async initiateCentrifugeService(): Promise<void> {
    const fetchConfig = async () => (await this.userService.getWebsocketConfig()).success.config.centrifugo;
    const connect = () => (this.isRunning ? this.centrifugal.init() : undefined);
    const { acknowledgementToken, acknowledgementUrl } = await fetchConfig().catch(() => {
      void connect();
      return retry(fetchConfig, (error) => this.logger.error('DataSyncPage: Error fetching websocket config', error));
    });
    if (!this.isRunning) return;
    this.auth.setWebsocketToken(acknowledgementToken);
    this.auth.setWebsocketAcknowledgementUrl(acknowledgementUrl);
    await connect();
  }
}
