import { DestroyRef, inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { AppInfo } from '@core/shell/app-info';
import { ShellBridge } from '@core/shell/shell-bridge';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Drafts } from '@db/drafts';
import { TextSearchService } from '@db/search/text-search.service';
import { MessageOrderingControlService } from '@relay/connection/message-ordering-control.service';
import { SignalManagerService } from '@relay/encryption/signal-manager.service';
import { RecentDeletions } from '@relay/incoming/recent-deletions';
import { retry } from '@relay/retry';
import { AuthService } from '../auth/auth.service';
import { ContactService } from '../directory/contact.service';
import { DirectoryLists } from '../directory/directory-lists.service';
import { GroupMemberSyncService } from '../directory/group-member-sync.service';
import { UserService } from '../directory/user.service';
import { LogoutService } from '../sync/logout.service';
import { DeviceRegistration } from '../sign-in/device-registration.service';
import { UpdateOffer } from '../update/update-offer.service';
import { LiveConnections } from '../sync/live-connections.service';
import { PhoneQueries } from '../sync/phone-queries.service';
import { Resynchronisation } from '../sync/resynchronisation.service';
import { StartUpFailures } from '../sync/start-up-failures.service';
import { StoredConversations } from '../sync/stored-conversations.service';
import { SyncProgress } from '../sync-progress';

/** Data of an older version than this cannot be migrated. */
const OLDEST_MIGRATABLE_VERSION = 6;
const SEARCH_INDEX_DELAY_MS = 500;

type Step = () => unknown;

/**
 * What every start of a signed-in device goes through. A request that the run cannot do without is insisted on: its
 * failure is shown and it is repeated (see `StartUpFailures`). Any other error shows an alert and repeats the whole run.
 */
@Injectable()
export class StartUpRun {
  private readonly auth = inject(AuthService);
  private readonly logoutService = inject(LogoutService);
  private readonly registration = inject(DeviceRegistration);
  private readonly failures = inject(StartUpFailures);
  private readonly resynchronisation = inject(Resynchronisation);
  private readonly updateOffer = inject(UpdateOffer);
  private readonly db = inject(DbOperationService);
  private readonly drafts = inject(Drafts);
  private readonly recentDeletions = inject(RecentDeletions);
  private readonly textSearch = inject(TextSearchService);
  private readonly storedConversations = inject(StoredConversations);
  private readonly userService = inject(UserService);
  private readonly contactService = inject(ContactService);
  private readonly memberSync = inject(GroupMemberSyncService);
  private readonly directoryLists = inject(DirectoryLists);
  private readonly ordering = inject(MessageOrderingControlService);
  private readonly signalManager = inject(SignalManagerService);
  private readonly liveConnections = inject(LiveConnections);
  private readonly phoneQueries = inject(PhoneQueries);
  private readonly progress = inject(SyncProgress);
  private readonly users = inject(UserState);
  private readonly appInfo = inject(AppInfo);
  private readonly shellBridge = inject(ShellBridge);
  private readonly logger = inject(LoggerService);
  private readonly destroyRef = inject(DestroyRef);

  private readonly steps: Step[] = [
    () => this.prepare(),
    // What is stored is read while the back end is asked.
    () =>
      Promise.all([
        this.inOrder([() => this.appInfo.requestAppInfoFromShell(), () => this.renewTokens(), () => this.completeRegistration()]),
        this.inOrder([() => this.migrateDatabase(), () => this.resynchronisation.carryOut(), () => this.loadWhatIsStored()]),
      ]),
    () => this.offerUpdate(),
    () => this.refreshOwnAccount(),
    () => Promise.all([this.inOrder([() => this.fetchSequence(), () => this.connect()]), this.fetchContacts()]),
    () => this.phoneQueries.start(),
  ];

  /** True when the chat page may open; false when the page was left first, as by a logout. */
  async run(): Promise<boolean> {
    const start = performance.now();
    try {
      await this.inOrder(this.steps);
      if (this.destroyRef.destroyed) return false;
    } catch (error) {
      this.logger.error('DataSyncPage: the run failed', error);
      await this.failures.explain(error);
      return !this.destroyRef.destroyed && this.run();
    }
    this.failures.end();
    this.progress.progressValue.set(1);
    this.progress.syncComplete.set(true);
    this.logger.performance('DataSyncPage: synchronised in ms', Math.round(performance.now() - start));
    return true;
  }

  /** Ends early when the page is left. */
  private async inOrder(steps: Step[]): Promise<void> {
    for (const step of steps) {
      await step();
      if (this.destroyRef.destroyed) return;
    }
  }

  /** Shows "Initializing..." over an empty bar. */
  private prepare(): void {
    this.users.setCurrentUserId(this.auth.getUserId() ?? '');
    this.progress.progressValue.set(0);
    this.progress.currentOnGoingOperationMsg.set('Initializing...');
    this.shellBridge.bridge.send('log-cleanup', {});
    // This rejects once more where the answer is needed.
    void this.signalManager.hasIdentity().catch(() => undefined);
  }

  /** Needs the back end. When that refuses the session, the interceptor logs the device out. */
  private renewTokens(): Promise<unknown> {
    return this.failures.insist(() => this.auth.getNewAccessToken());
  }

  /** The tokens are enough to replace lost keys, and to finish a sign-in that was cut off. */
  private async completeRegistration(): Promise<void> {
    if (this.auth.isAllMqttFieldsAvailable() && (await this.signalManager.hasIdentity())) return;
    this.logger.warn('DataSyncPage: this device is registered anew');
    await this.failures.insist(() => this.registration.register());
  }

  /** Nothing waits for the answer: a program that starts with the computer has nobody before it. */
  private offerUpdate(): void {
    void this.updateOffer.processAppUpdateAvailability();
  }

  private async migrateDatabase(): Promise<void> {
    const versions = await this.db.versions();
    if (versions.installed > 0 && versions.installed < Math.min(OLDEST_MIGRATABLE_VERSION, versions.expected)) {
      this.logger.log('DataSyncPage: DB version is less than the latest version, loggingout');
      return this.logoutService.logOut();
    }
    await this.db.performDbMigration(versions);
  }

  /** Needs the migrated database. Users come first, since conversations name them. */
  private async loadWhatIsStored(): Promise<void> {
    const users = this.memberSync.fetchUsersFromDb();
    const conversations = this.storedConversations.loadAllConvoFromDB(users);
    await Promise.all([users, conversations, this.drafts.load(), this.recentDeletions.load()]);
    setTimeout(() => void this.textSearch.buildIndexes(), SEARCH_INDEX_DELAY_MS);
  }

  /** Runs beside the later steps, and on after them until there is an answer: others learn from here who writes to them. */
  private refreshOwnAccount(): void {
    const requests = [
      () => this.userService.fetchUser(this.users.getCurrentUserId()),
      () =>
        this.userService.getSelfLinkedUsers().then(({ success }) => this.users.updateUserMobileDeviceAvailability(success.users)),
    ];
    for (const request of requests)
      void retry<unknown>(request, (error) => this.logger.warn('DataSyncPage: own account not fetched yet', error));
  }

  /** Needs the stored messages, which it may sort anew. A failure is shown only while no sequence id is known. */
  private fetchSequence(): Promise<void> {
    return this.failures.attempt(
      () => this.ordering.fetchSequence(),
      () => this.ordering.currentMaxSequenceId === 0,
    );
  }

  /**
   * Opens the relay. After a sign-in the groups are fetched first, with the bar following, since their messages cannot be
   * judged without them; at later starts the stored ones serve until the chat page has fetched the list.
   */
  private async connect(): Promise<void> {
    if (this.db.holdings().hasGroups) return this.liveConnections.start();
    const topics = await this.failures.insist(() => {
      this.progress.currentOnGoingOperationMsg.set('Fetching group list...');
      return this.directoryLists.loadGroups();
    });
    if (!topics) return;
    this.liveConnections.start();
    this.directoryLists.followGroups(topics);
  }

  /** A failure counts as done: the list is fetched again whenever a one-to-one chat opens. */
  private async fetchContacts(): Promise<void> {
    try {
      await this.contactService.getContactsFromService();
    } catch (error) {
      this.logger.error('DataSyncPage: contacts not fetched', error);
      this.progress.isServiceContactFetchingCompleted.set(true);
    }
    void this.userService.removeDeletedUsersFromDb();
  }
}
