import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { ChatLayout, ChatThreadInfoList, shows, TOTAL_COLUMN_SIZE } from '@core/columns';
import { FileDownloadService, ToastDisplayService, UploadBatches } from '@media';
import { NoteService } from '@notes';
import { ColumnCell } from './columns/column-cell';
import { ConversationCellComponent } from './columns/conversation-cell.component';
import { InformationCellComponent } from './columns/information-cell.component';
import { HiddenChatsCellComponent } from './columns/hidden-chats-cell.component';
import { PageColumns } from './columns/page-columns';
import { SidePanels } from './columns/side-panels';
import { ThreadListCellComponent } from './columns/thread-list-cell.component';
import { MobileAppVersionComponent } from './landing/mobile-app-version.component';
import { MultiColumnLandingComponent } from './landing/multi-column-landing.component';
import { PageInput } from './page-input';
import { LiveServices } from './session/live-services';
import { SessionWatchers } from './session/session-watchers';
import { SidebarComponent } from './side-pages/sidebar.component';
import { DockedThreadCellComponent } from './threads/docked-thread-cell.component';
import { ThreadWindows } from './threads/thread-windows';

/** The chat page: the sidebar and the columns, and all that runs while someone is signed in and synchronised. */
@Component({
  selector: 'app-velmora',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    ColumnCell,
    ConversationCellComponent,
    DockedThreadCellComponent,
    InformationCellComponent,
    HiddenChatsCellComponent,
    MobileAppVersionComponent,
    MultiColumnLandingComponent,
    SidebarComponent,
    ThreadListCellComponent,
  ],
  providers: [LiveServices, PageColumns, PageInput, SessionWatchers, SidePanels, ThreadWindows],
  template: `
    <div class="vm-page" [class.focus-mode-active]="columns.isFocusModeActive()">
      <div id="app-grid">
        <!-- Without a width the list stays alive: it is what opens notifications and links. -->
        <app-sidebar
          [class.app-column--offscreen]="columns.isFocusModeActive()"
          [hidden]="columns.isNotActiveConversationList()"
          [style.width.%]="sidebarPercent()"
        />
        @for (column of columns.columns(); track column.id) {
          @if (column.conversationInfo; as content) {
            <app-conversation-cell [column]="column" [conversation]="content.conversation" />
          }
          @if (shows(column, 'groupInfo')) {
            <app-information-cell appColumnCell="groupInfo" [column]="column" />
          }
          @if (column.threadInfo; as content) {
            <app-docked-thread-cell appColumnCell="threadInfo" [column]="column" [root]="content.currentSelectedMessage" />
          }
          @if (shows(column, 'threadListInfo')) {
            <app-thread-list-cell appColumnCell="threadListInfo" [column]="column" />
          }
          @if (column.hiddenChats) {
            <app-hidden-chats-cell appColumnCell="hiddenChats" [column]="column" />
          }
          @if (column.allThreadAndNotes) {
            <app-thread-list-cell appColumnCell="allThreadAndNotes" [column]="column" />
          }
        } @empty {
          <!-- Where the list takes the whole width, Tab must not lead to what nobody sees. -->
          <div class="app-column" [hidden]="columns.totalThreadColumnSize() === 0" [style.width.%]="100 - sidebarPercent()">
            @if (pageColumns.showMobileAppVersion()) {
              <app-mobile-app-version />
            } @else {
              <app-landing-multi-velm />
            }
          </div>
        }
      </div>
    </div>
  `,
})
export class VelmoraPage {
  protected readonly columns = inject(ChatThreadInfoList);
  protected readonly pageColumns = inject(PageColumns);
  protected readonly shows = shows;
  protected readonly sidebarPercent = computed(() => (100 * this.columns.conversationListColumnSize()) / TOTAL_COLUMN_SIZE);

  constructor() {
    inject(ChatLayout).restore();
    inject(PageInput);
    inject(SidePanels);
    inject(ThreadWindows);
    inject(ToastDisplayService);
    void inject(FileDownloadService).populateDowloadsListFromDB();
    void inject(UploadBatches).resumeInterrupted();
    void inject(NoteService).resumeInterrupted();
    // The watchers come first: when the program closes they must stop before the connection does.
    inject(SessionWatchers).start();
    inject(LiveServices).start();
  }
}
