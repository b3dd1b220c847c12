/*
 * Starts the background work of the chat page: presence messages, media clean-up, directory lists,
 * notifications and catching up after an absence. Timers and listeners go through whileRunning,
 * which ends them when the program closes or the service is destroyed. The disconnect is the
 * exception, as it has to react to the closing itself, and waits for ClosingWork before it ends
 * the connection.
 */
import { ClosingWork } from '@core/state/closing-work';
import { WindowEvents } from '@account/host/window-events.service';
import { DestroyRef, Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { DirectoryLists } from '@account/directory/directory-lists.service';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import { getLastMediaDeleteTime, setCurrentActiveConversationId, setCurrentActiveThreadId } from '@core/device/stored-keys';
import { DbOperationService } from '@db/db-operation.service';
import { ConnectionState } from '@relay/connection/connection-state';
import { MessageOrderingControlService } from '@relay/connection/message-ordering-control.service';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { NotificationService } from '@relay/notifications/notification.service';
import { type Observable, filter, fromEvent, merge, skip, take, takeUntil, timer } from 'rxjs';

/**
 * Seven days, 604,800,000 ms, used both to work out the first delay and as the period after it.
 */
const MEDIA_CLEAN_UP_INTERVAL_MS = 7 * 24 * 3_600_000;

/** What runs for as long as the chat page is open: it ends with the page, or when the program closes. */
@Injectable()
export class LiveServices {
  private readonly windowEvents = inject(WindowEvents);
  private readonly closingWork = inject(ClosingWork);
  private readonly connections = inject(ConnectionState);
  private readonly dbOperationService = inject(DbOperationService);
  private readonly directoryLists = inject(DirectoryLists);
  private readonly loggerService = inject(LoggerService);
  private readonly messageOrderingControlService = inject(MessageOrderingControlService);
  private readonly mqttConnectorService = inject(MqttConnectorService);
  private readonly notificationService = inject(NotificationService);
  private readonly destroyRef = inject(DestroyRef);

  /**
   * To be called once per instance: nothing here guards against a second call, which would add
   * another set of timers and listeners.
   */
  start(): void {
    setCurrentActiveThreadId('');
    this.scheduleMediaCleanUp();
    this.publishPresence();
    void this.directoryLists.fetchGroupList();
    void this.directoryLists.fetchTeamList();
    this.requestNotificationPermission();
    this.disconnectWhenProgramCloses();
    this.catchUpAfterAbsences();
    this.notificationService.init();

    this.destroyRef.onDestroy(() => {
      setCurrentActiveConversationId('');
      setCurrentActiveThreadId('');
    });
  }

  private scheduleMediaCleanUp(): void {
    // Without a stored time the last clean-up counts as 1970, so one is due at once.
    const sinceLast = Date.now() - (getLastMediaDeleteTime() ?? 0);
    // Six days since the last one leave one day to wait. After nine days the difference is
    // negative and becomes 0.
    const timeLeft = Math.max(0, MEDIA_CLEAN_UP_INTERVAL_MS - sinceLast);
    this.whileRunning(timer(timeLeft, MEDIA_CLEAN_UP_INTERVAL_MS)).subscribe(
      () => void this.dbOperationService.mediaTable.deleteOldMediaFiles(),
    );
  }

  private publishPresence(): void {
    // The first message goes out right after the start, the following ones at the configured
    // interval.
    this.whileRunning(timer(0, environment.onlineStatusPublishInterval)).subscribe(() =>
      this.mqttConnectorService.publishActiveStatus(),
    );
  }

  /** Only for a plain browser: the shell has granted it. Some browsers show the question only right after a press. */
  private requestNotificationPermission(): void {
    // Once the answer is 'granted' or 'denied' there is nothing left to ask.
    if (!('Notification' in window) || Notification.permission !== 'default') return;
    const request = async () =>
      this.loggerService.info('LiveServices: notification permission', await Notification.requestPermission());
    // Listening in the capture phase also catches clicks whose propagation is stopped by an
    // element further down.
    this.whileRunning(fromEvent(document, 'click', { capture: true }).pipe(take(1))).subscribe(() => void request());
  }

  /** What is on its way may still leave. The shell is told right after it that it may quit. */
  private disconnectWhenProgramCloses(): void {
    const disconnect = () => {
      // The last presence message needs the connection, so it goes before destroy.
      this.mqttConnectorService.publishActiveStatus();
      this.mqttConnectorService.destroy();
    };
    // Must not go through whileRunning: its takeUntil listens to the same event and would complete
    // the stream before this subscriber is reached, so the disconnect would never run.
    this.windowEvents.appClosedCall
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe(() => void this.closingWork.done().then(disconnect));
  }

  /** The person was away, or the network: it may have come back as another one, on which the old lines are dead. */
  private catchUpAfterAbsences(): void {
    // The first connection status is the state at the start and not a return, so it is skipped. Of
    // the later values, true alone passes the filter below.
    const returns = merge(this.windowEvents.isAppForegroundFromBackground, this.connections.connectionStatus.pipe(skip(1)));
    this.whileRunning(returns.pipe(filter(Boolean))).subscribe(() => {
      void this.mqttConnectorService.checkLines();
      this.mqttConnectorService.publishActiveStatus();
      // A failed fetch is logged and leaves the subscription alive, so the next return tries
      // again.
      this.messageOrderingControlService
        .fetchSequence()
        .catch((error: unknown) => this.loggerService.warn('LiveServices: sequence not fetched', error));
    });
  }

  /**
   * Callers put their own operators, such as take or filter, on the source before they pass it in.
   * That keeps the two ending conditions last in the chain, where they stop everything above them.
   */
  private whileRunning<Value>(source: Observable<Value>): Observable<Value> {
    return source.pipe(takeUntil(this.windowEvents.appClosedCall), takeUntilDestroyed(this.destroyRef));
  }
}
