import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { ChatThreadInfoList, SpecialColumnId } from '@core/columns';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { provideTestDatabase } from '@db/testing/test-database';
import { CallContinuity } from '@groups';
import { ConversationMenu, ThreadMenu } from '@message-actions/conversation-menu';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { ColumnCell } from './column-cell';
import { HiddenChatsCellComponent } from './hidden-chats-cell.component';
import { PageColumns } from './page-columns';
import { SidePanels } from './side-panels';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ColumnCell, HiddenChatsCellComponent],
  template: `
    @if (columns.getColumn('HIDDEN_CHATS'); as column) {
      <app-hidden-chats-cell appColumnCell="hiddenChats" [column]="column" />
    }
  `,
})
class Page {
  protected readonly columns = inject(ChatThreadInfoList);
}

const ORIGINAL_WIDTH = window.innerWidth;

/** Opens Ben's chat, then the hidden ones. */
function start(isSplitView: boolean) {
  window.innerWidth = 1920;
  TestBed.configureTestingModule({
    providers: [
      PageColumns,
      SidePanels,
      provideTestDatabase(),
      { provide: MessageInfoService, useValue: { getUnreadCountInThreads: () => 1 } },
      { provide: CallContinuity, useValue: { callsOf: () => [] } },
      { provide: ConversationMenu, useValue: {} },
      { provide: ThreadMenu, useValue: {} },
    ],
  });
  const [columns, model] = [TestBed.inject(ChatThreadInfoList), TestBed.inject(ConversationListModel)];
  const add = (id: string, archived: boolean) => model.addOrUpdate({ id, name: id, type: 'oneToOne', archived });
  add('cleo', true).updateUnreadCount(150);
  add('dov', true);
  columns.setSplitView(isSplitView);
  TestBed.inject(PageColumns).onConversationSelect(add('ben', false));
  TestBed.inject(SidePanels).onConvoListOptionsSelect(SpecialColumnId.HIDDEN_CHATS);
  const page = TestBed.createComponent(Page).nativeElement as HTMLElement;
  TestBed.tick();

  return {
    columns,
    texts: (selector: string) => [...page.querySelectorAll(selector)].map(({ textContent }) => textContent.trim()).sort(),
    click: (selector: string) => {
      page.querySelector<HTMLElement>(selector)!.click();
      TestBed.tick();
    },
  };
}

afterEach(() => {
  window.innerWidth = ORIGINAL_WIDTH;
  localStorage.clear();
});

it('lists the hidden chats, and leads to them and to their threads even while it is dimmed', () => {
  const { columns, texts, click } = start(true);
  expect([texts('.vm-row__name'), texts('.vm-badge')]).toEqual([['cleo', 'dov'], ['99+']]);
  expect(document.activeElement?.closest('app-hidden-chats')).toBeTruthy();

  click('#convo_cleo .threads');
  expect(columns.enabledColumn()).toMatchObject({ key: 'cleo', threadListInfo: { isHidden: false } });
  expect(texts('.active-indicator')).toEqual(['Hidden Chats']);
  click('#convo_dov');
  expect(columns.enabledColumn()?.key).toBe('dov');
});

it('takes the one column of the default layout', () => {
  expect(start(false).columns.columns()).toMatchObject([{ key: SpecialColumnId.HIDDEN_CHATS }]);
});
