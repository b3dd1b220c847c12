import { TestBed } from '@angular/core/testing';
import { ChatService } from '@account/directory/chat.service';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { UrlMetaData } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { Alerts } from '@ui/overlays';
import { EMPTY } from 'rxjs';
import { ChatThreadState, ChatType } from '../core';
import { ComposerAttachments } from './composer-attachments';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';
import { LinkPreview } from './link-preview';

const LARGEST = 1_084_479_242;

function openComposer() {
  const alerts: (string | undefined)[] = [];
  const asked: { address: string; answer: () => Promise<unknown> }[] = [];
  let text = '';
  const getUrlMetaData = (address: string) =>
    new Promise<Partial<UrlMetaData>>((resolve) => {
      const answer = () => {
        resolve({ reqUrl: address, url: address, title: '', mediaType: 'website' });
        return new Promise((settled) => setTimeout(settled));
      };
      asked.push({ address, answer });
    });
  TestBed.configureTestingModule({
    providers: [
      [ChatThreadState, ComposerState, LinkPreview, ComposerAttachments],
      { provide: ComposerEditor, useValue: { getMarkdownFromHtml: () => text, focusTextArea: vi.fn(), cleared$: EMPTY } },
      { provide: Alerts, useValue: { present: ({ header }: { header?: string }) => alerts.push(header) } },
      { provide: ChatService, useValue: { getUrlMetaData } },
      { provide: ShellBridge, useValue: Object.assign(new ShellBridge(), { isInShell: true }) },
    ],
  });
  const [state, preview] = [TestBed.inject(ChatThreadState), TestBed.inject(LinkPreview)];
  state.chatType.set(ChatType.conversation);
  state.shownConversation.set(TestBed.inject(ConversationListModel).addOrUpdate({ id: 'ana', type: 'oneToOne' }));
  const type = (typed: string) => {
    text = typed;
    preview.detect();
  };
  return {
    attachments: TestBed.inject(ComposerAttachments),
    composer: TestBed.inject(ComposerState),
    preview,
    type,
    alerts,
    asked,
  };
}

const filesOf = (...sizes: number[]) => sizes.map((value) => Object.defineProperty(new File([], 'a.bin'), 'size', { value }));
const many = (count: number) => filesOf(...Array<number>(count).fill(1));

describe('files in the composer', () => {
  it.each([
    ['thirty fit', [many(29), many(1)], 30, []],
    ['more are left out', [many(35), many(1)], 30, ['Too many attachments', 'Too many attachments']],
    ['one that is too large does not hold back the others', [filesOf(LARGEST + 1, LARGEST, 1)], 2, ['File too large']],
  ])('%s', (_, picks, count, expectedAlerts) => {
    const { attachments, composer, alerts } = openComposer();
    for (const files of picks) attachments.attachFilesToComposer(files);
    expect([composer.draftFiles().length, alerts]).toEqual([count, expectedAlerts]);
  });

  it('take the place of a link that is still being fetched', async () => {
    const { attachments, preview, type, asked } = openComposer();
    type('https://one.example');
    attachments.attachFilesToComposer(many(1));
    TestBed.tick();
    await asked[0].answer();
    type('https://two.example');
    expect([preview.card(), preview.fetchingMetaData(), asked.length]).toEqual([null, false, 1]);
  });
});

describe('the card of a link', () => {
  it('is asked for once, and is that of the latest link, whichever answer comes last', async () => {
    const { preview, type, asked } = openComposer();
    for (const text of ['www.one.example', 'www.one.example or', 'https://two.example/a']) type(text);
    expect(asked.map(({ address }) => address)).toEqual(['https://www.one.example', 'https://two.example/a']);
    await asked[1].answer();
    await asked[0].answer();
    expect(preview.card()?.content).toMatchObject({ url: 'https://two.example/a', name: 'two.example' });
  });
});
