import type { Editor } from '@tiptap/core';
import { emoticonAtEnd, getEmoji } from '../markdown/emoticons';
import type { EditorHost } from './editor-host';
import type { EditorMentions } from './editor-mentions';

const LETTER = /^[\p{L}\p{N}]$/u;
/** Stands for a mention or a line break in the text before the caret. */
const OBJECT = '\ufffc';

/**
 * In a composer Enter sends, wherever the caret is, so Shift+Enter does what Enter does elsewhere: a new line, a new item, and when
 * it is repeated the way out of a list, a quote or a code block.
 */
export class EditorKeys {
  private shiftEnterPressCount = 0;

  constructor(
    private readonly getEditor: () => Editor,
    private readonly host: EditorHost,
    private readonly mentions: EditorMentions,
  ) {}

  /** Keeps from the editor an Escape that it has no use for: it would mark it as handled, and the page would never see it. */
  belongsToPage({ key }: KeyboardEvent): boolean {
    return key === 'Escape' && !this.mentions.isOpen;
  }

  endShiftEnterRun(): void {
    this.shiftEnterPressCount = 0;
  }

  /** Answers whether it took the key; the editor's own keys come after it. */
  handleKeyDown(event: KeyboardEvent): boolean {
    if (event.key === 'Shift') return false;
    if (this.mentions.handleKeyDown(event)) return true;
    if (event.key === 'Enter' || event.key === ' ') this.handleShorthandEmoji();
    if (event.key === 'Enter' && event.shiftKey) return this.breakLine();

    this.endShiftEnterRun();
    if (LETTER.test(event.key) && !event.ctrlKey && !event.metaKey) this.takeBackFormat();
    if (event.key === 'Backspace') return this.leaveBlockBackwards();
    if (event.key !== 'Enter') return false;
    const isCodeClosed = this.closeCodeBlock();
    // Whoever holds it has chosen a name or an emoji with it, or a chat where a draft waits.
    if (!event.repeat) this.host.onSubmit?.();
    return isCodeClosed || !!this.host.onSubmit || this.openCodeBlock();
  }

  /** The word goes on, so its signs were no format: "_my_var". Only code may end within a word. */
  private takeBackFormat(): void {
    const { commands, state } = this.getEditor();
    if (state.selection.$from.nodeBefore?.marks.some(({ type }) => !type.spec.code)) commands.undoInputRule();
  }

  private breakLine(): true {
    if (this.closeCodeBlock()) return true;
    const editor = this.getEditor();
    const { $from } = editor.state.selection;
    const { name } = $from.parent.type;
    const block = name === 'paragraph' ? $from.node(-1).type.name : name;
    if (block === 'listItem') this.breakItem();
    else if (block === 'codeBlock' || block === 'blockquote') this.breakWithin(block);
    else if (!this.openCodeBlock()) editor.commands.splitBlock();
    editor.commands.scrollIntoView();
    return true;
  }

  private breakItem(): void {
    const editor = this.getEditor();
    const isEmpty = editor.state.selection.$from.parent.content.size === 0;
    if (isEmpty) editor.commands.liftListItem('listItem');
    else editor.commands.splitListItem('listItem');
  }

  /** The third press in a row takes back the two line breaks and goes on below the block. */
  private breakWithin(block: 'codeBlock' | 'blockquote'): void {
    const editor = this.getEditor();
    if (++this.shiftEnterPressCount < 3) {
      if (block === 'codeBlock') editor.view.dispatch(editor.state.tr.insertText('\n'));
      else editor.commands.setHardBreak();
      return;
    }
    this.endShiftEnterRun();
    this.goOnBelow(2);
  }

  /** Below the quote or the code, which loses as many characters before the caret. */
  private goOnBelow(lost: number): void {
    const editor = this.getEditor();
    const { $from } = editor.state.selection;
    const after = $from.after($from.parent.type.spec.code ? $from.depth : $from.depth - 1) - lost;
    editor
      .chain()
      .deleteRange({ from: $from.pos - lost, to: $from.pos })
      .insertContentAt(after, { type: 'paragraph' })
      .setTextSelection(after + 1)
      .run();
  }

  /** Three backticks open a code block, as they do in Markdown. A single word beside them names its language, and more is code. */
  private openCodeBlock(): boolean {
    const editor = this.getEditor();
    const { $from } = editor.state.selection;
    const [line, code = ''] = /^```(?:[^\s`]*|([^`]*))$/.exec($from.parent.textContent) ?? [];
    if ($from.parentOffset !== line?.length) return false;
    const start = $from.start();
    return editor
      .chain()
      .deleteRange({ from: start, to: start + line.length - code.length })
      .setCodeBlock()
      .command(({ tr }) => !!tr.insertText(code && '\n'))
      .run();
  }

  /** And so does another one end it. */
  private closeCodeBlock(): boolean {
    const { $from, empty } = this.getEditor().state.selection;
    const { parent, parentOffset } = $from;
    const end = empty && parent.type.spec.code && parentOffset === parent.content.size && /\n?```$/.exec(parent.textContent);
    if (end) this.goOnBelow(end[0].length);
    return !!end;
  }

  private leaveBlockBackwards(): boolean {
    const editor = this.getEditor();
    const { $from, empty } = editor.state.selection;
    if (!empty || $from.parentOffset > 0) return false;
    if ($from.parent.type.name === 'heading') return editor.commands.undoInputRule() || editor.commands.setParagraph();
    const around = $from.node(-1).type.name;
    if (around === 'listItem' && $from.parent.content.size === 0) return editor.commands.liftListItem('listItem');
    return around === 'blockquote' && editor.commands.lift('blockquote');
  }

  /** Never in code, not even in code whose closing backtick is still to come. */
  private handleShorthandEmoji(): void {
    const editor = this.getEditor();
    const { $from, empty } = editor.state.selection;
    if (!empty || $from.parent.type.spec.code || editor.schema.marks['code'].isInSet($from.nodeBefore?.marks ?? [])) return;
    const before = $from.parent.textBetween(0, $from.parentOffset, undefined, OBJECT);
    const emoticon = emoticonAtEnd(before);
    const isInOpenCode = before.split('`').length % 2 === 0;
    if (!emoticon || isInOpenCode) return;
    editor.view.dispatch(editor.state.tr.insertText(getEmoji(emoticon) ?? emoticon, $from.pos - emoticon.length, $from.pos));
  }
}
