import { inject, Injectable } from '@angular/core';
import { DbOperationService } from '@db/db-operation.service';
import { PingPongService } from '@relay/connection/ping-pong.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { ConversationService } from '@relay/conversations/conversation.service';
import { filter, interval, merge, type Subscription, switchMap, take, takeWhile, tap } from 'rxjs';
import { ContactService } from '../directory/contact.service';

const PING_INTERVAL_MS = 15_000;

/** Gets contacts and conversations from the phone, however late it turns up. Nothing waits for it. */
@Injectable({ providedIn: 'root' })
export class PhoneQueries {
  private readonly db = inject(DbOperationService);
  private readonly contactService = inject(ContactService);
  private readonly conversationService = inject(ConversationService);
  private readonly pingPong = inject(PingPongService);
  private readonly payloadProcessor = inject(PayloadProcessorService);

  private watch?: Subscription;

  /** A query to an absent phone is lost. So it is pinged while something is missing, and asked again when it answers. */
  start(): void {
    this.stop();
    this.askForWhatIsMissing();
    const pings$ = interval(PING_INTERVAL_MS).pipe(
      takeWhile(() => this.isAnythingMissing()),
      tap(() => this.pingPong.sendPing('waiting-for-phone')),
    );
    const silences$ = this.pingPong.isPongActive.pipe(filter((isReachable) => !isReachable));
    this.watch = merge(pings$, silences$)
      .pipe(switchMap(() => this.payloadProcessor.pongPayload$.pipe(take(1))))
      .subscribe(() => this.askForWhatIsMissing());
  }

  /** The contacts first: their answer leads to the query for the conversations. */
  askForWhatIsMissing(): void {
    const { hasContacts, hasConversations } = this.db.holdings();
    if (!hasContacts) this.contactService.publishContactQueryToMobile(true);
    else if (!hasConversations) this.conversationService.publishConversationQueryToRelay(true);
  }

  stop(): void {
    this.watch?.unsubscribe();
  }

  private isAnythingMissing(): boolean {
    const { hasContacts, hasConversations } = this.db.holdings();
    return !hasContacts || !hasConversations;
  }
}
