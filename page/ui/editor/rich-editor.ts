import { type ChainedCommands, createDocument, Editor } from '@tiptap/core';
import { Placeholder } from '@tiptap/extensions';
import type { Node } from '@tiptap/pm/model';
import { EditorState, Selection, TextSelection } from '@tiptap/pm/state';
import { Decoration, DecorationSet } from '@tiptap/pm/view';
import StarterKit from '@tiptap/starter-kit';
import { toEditorHtml } from '../markdown/editor-html';
import { finished } from '../markdown/message-syntax';
import { toMarkdown } from '../markdown/to-markdown';
import { BlockToggles } from './block-toggles';
import { clipboardText, joinedTo, pastePlainText } from './editor-clipboard';
import type { EditorHost, TextFormat, ToggledFormat } from './editor-host';
import { EditorKeys } from './editor-keys';
import { EditorMentions } from './editor-mentions';
import { JoinedLists } from './joined-lists';
import { adaptPastedHtml } from './pasted-html';
import { linkAtCaret, setLink } from './typed-link';
import { TypedMarkers } from './typed-markers';
import { TypedMarks } from './typed-marks';

const TOGGLES: Record<ToggledFormat, (chain: ChainedCommands) => ChainedCommands> = {
  bold: (chain) => chain.toggleBold(),
  italic: (chain) => chain.toggleItalic(),
  strike: (chain) => chain.toggleStrike(),
  orderedList: (chain) => chain.toggleOrderedList(),
  bulletList: (chain) => chain.toggleBulletList(),
  blockquote: (chain) => chain.toggleBlockquote(),
  code: (chain) => chain.toggleCode(),
  codeBlock: (chain) => chain.toggleCodeBlock(),
};
const ROOM_AROUND_PX = 6;
const FORMATS = Object.keys(TOGGLES) as ToggledFormat[];

/** A rich-text field whose value is a message's Markdown. It is heavy: load this file with `import()`. */
export class RichEditor {
  private readonly editor: Editor;
  private written?: { doc: Node; markdown: string };

  /** The editor lives inside `element`, and keeps text, caret and undo history wherever that is moved. */
  constructor(
    element: HTMLElement,
    private readonly host: EditorHost,
  ) {
    const mentions = new EditorMentions(host);
    const keys = new EditorKeys(() => this.editor, host, mentions);
    let plain = '';
    const notePlain = (given: DataTransfer | null) => void (plain = given?.getData('text/plain') ?? '');
    this.editor = new Editor({
      element,
      injectCSS: false,
      enablePasteRules: false,
      enableInputRules: [TypedMarks.name, TypedMarkers.name, 'blockquote', 'heading'],
      extensions: [
        StarterKit.configure({
          link: false,
          underline: false,
          trailingNode: false,
          horizontalRule: false,
          dropcursor: false,
          gapcursor: false,
        }),
        Placeholder.configure({ placeholder: host.placeholder }),
        TypedMarks,
        TypedMarkers,
        JoinedLists,
        BlockToggles,
        mentions.extension,
      ],
      editorProps: {
        attributes: {
          class: 'vm-text vm-editor vm-scroll',
          role: 'textbox',
          'aria-multiline': 'true',
          'aria-label': host.placeholder,
          dir: 'auto',
        },
        handleKeyDown: (_view, event) => keys.handleKeyDown(event),
        handleDOMEvents: {
          keydown: (_view, event) => keys.belongsToPage(event),
          mousedown: () => keys.endShiftEnterRun(),
          paste: (_view, { clipboardData }) => notePlain(clipboardData),
          drop: (_view, { dataTransfer }) => notePlain(dataTransfer),
          // Whoever gives it the keyboard: the browser would put the caret at the beginning.
          focus: (view) => view.focus(),
        },
        handleScrollToSelection: () => {
          host.revealCaret?.();
          return !!host.revealCaret;
        },
        handlePaste: (view, event) => pastePlainText(view, event, host.nameOf),
        transformPastedHTML: (html) => adaptPastedHtml(html, plain, (id) => mentions.findPerson(id)),
        transformPasted: joinedTo,
        clipboardTextSerializer: clipboardText,
      },
      onUpdate: () => host.onChange(),
      onFocus: () => host.onFocus?.(),
      onTransaction: () => this.reportFormats(),
    });
    this.editor.on('beforeTransaction', ({ nextState }) => {
      if (isCleared(this.editor.state, nextState.doc)) host.onCleared?.();
    });
  }

  /** Empty when nothing but white space and empty blocks was written. */
  getMarkdown(): string {
    return finished(this.getDraft());
  }

  /** To go on with later: with the blank, the empty lines or the begun item in which it ends. */
  getDraft(): string {
    const { doc } = this.editor.state;
    if (this.written?.doc !== doc) {
      this.written = { doc, markdown: this.editor.isEmpty ? '' : toMarkdown(this.editor.getHTML()) };
    }
    return this.written.markdown;
  }

  /**
   * Starts anew with this text, the caret at its end and behind any format. Undo can't reach what was there before, and the host
   * hears no change.
   */
  setMarkdown(markdown: string): void {
    const { view, state } = this.editor;
    const doc = this.documentOf(markdown);
    view.updateState(EditorState.create({ doc, plugins: state.plugins, selection: Selection.atEnd(doc), storedMarks: [] }));
    this.host.onSuggestions(null);
    this.reportFormats();
  }

  /**
   * Takes over what somebody else has made of the text. The caret stays with its word, unless its line has been changed.
   * The host hears nothing.
   */
  follow(markdown: string): void {
    const { view, state } = this.editor;
    const doc = this.documentOf(markdown);
    const start = state.doc.content.findDiffStart(doc.content);
    const end = state.doc.content.findDiffEnd(doc.content);
    if (start === null || !end) return;
    // Beside letters that repeat, the two searches pass each other.
    const overlap = Math.max(start - Math.min(end.a, end.b), 0);
    const change = state.tr.replace(start, end.a + overlap, doc.slice(start, end.b + overlap));
    // Between two changes, the caret's line has been replaced with itself.
    const { parent, parentOffset } = state.selection.$head;
    if (!change.selection.$head.parent.eq(parent))
      doc.nodesBetween(start, end.b + overlap, (node, place) => {
        if (node.eq(parent)) change.setSelection(TextSelection.create(change.doc, place + 1 + parentOffset));
      });
    view.dispatch(change.setMeta('preventUpdate', true).setMeta('addToHistory', false));
  }

  toggle(format: ToggledFormat): void {
    TOGGLES[format](this.editor.chain()).run();
    this.focus();
  }

  /** Where the link around the caret leads. Empty when there is none. */
  linkAddress(): string {
    return linkAtCaret(this.editor.state)?.address ?? '';
  }

  /** Of the link around the caret, or else for the selected words. Empty takes the link away. */
  setLinkAddress(address: string): void {
    this.editor.view.dispatch(setLink(this.editor.state, address));
    this.focus();
  }

  /** In place of the selection. */
  insertText(text: string): void {
    this.editor.view.dispatch(this.editor.state.tr.insertText(text).scrollIntoView());
  }

  /** Shows signs at the caret that are still being composed. They are no part of the text. */
  preview(signs: string): void {
    const draw = () => Object.assign(document.createElement('u'), { textContent: signs });
    this.editor.view.setProps({
      decorations: ({ doc, selection }) =>
        signs ? DecorationSet.create(doc, [Decoration.widget(selection.head, draw, { key: signs })]) : null,
    });
  }

  /** At once, so that the very next key arrives here. */
  focus(): void {
    this.editor.view.focus();
    // Finding the caret measures the page, and a blank field has nowhere to scroll.
    if (!this.isBlank()) this.editor.commands.scrollIntoView();
  }

  /** Where the caret is in the window. */
  caretRect(): Record<'top' | 'bottom' | 'left', number> {
    return this.editor.view.coordsAtPos(this.editor.state.selection.head);
  }

  /** The lines of the selected words, or of the caret, with a little room around them. */
  selectionRect(): DOMRect {
    const { from, to } = this.editor.state.selection;
    const [start, end] = [from, to].map((position) => this.editor.view.coordsAtPos(position));
    const width = start.top === end.top ? end.left - start.left : 0;
    return new DOMRect(start.left, start.top - ROOM_AROUND_PX, width, end.bottom - start.top + 2 * ROOM_AROUND_PX);
  }

  blur(): void {
    this.editor.view.dom.blur();
  }

  destroy(): void {
    this.editor.destroy();
  }

  private documentOf(markdown: string): Node {
    const { schema } = this.editor;
    const html = markdown && toEditorHtml(markdown, this.host.nameOf);
    if (!html) return schema.node('doc', null, schema.node('paragraph'));
    return createDocument(html, schema, { preserveWhitespace: true });
  }

  /** Not even an empty second line or list item. */
  private isBlank(): boolean {
    const { doc } = this.editor.state;
    return doc.childCount === 1 && doc.child(0).childCount === 0;
  }

  private reportFormats(): void {
    const formats: TextFormat[] = FORMATS.filter((format) => this.editor.isActive(format));
    this.host.onFormats(this.linkAddress() ? [...formats, 'link'] : formats);
  }
}

/** All was deleted, or selected and replaced. */
function isCleared({ doc, selection }: EditorState, next: Node): boolean {
  if (doc === next || !doc.textContent) return false;
  const isAllSelected = selection.from <= Selection.atStart(doc).from && selection.to >= Selection.atEnd(doc).to;
  return !next.textContent || (isAllSelected && !next.textContent.includes(doc.textContent));
}
