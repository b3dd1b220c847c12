import type { Tokens } from 'marked';
import { escapeHtml, HtmlWriter } from './html-writer';
import { lexMessage, type NameOf, type Reader } from './message-syntax';

/** Markdown as the editor takes it. What the editor has no form for (links, tables, formulas) stays as it is written. */
export function toEditorHtml(markdown: string, nameOf: NameOf, reader: Reader = 'editor'): string {
  const html = new EditorWriter(nameOf).blocks(lexMessage(markdown, reader), reader === 'editor');
  // In the editor an item begins with a line.
  return html.replaceAll('<li><pre>', '<li><p></p><pre>');
}

/** Nobody sees a difference between the two, whoever wrote them. */
export function readAlike(markdown: string, other: string): boolean {
  const read = (text: string) => toEditorHtml(text, () => undefined);
  return markdown === other || read(markdown) === read(other);
}

class EditorWriter extends HtmlWriter {
  protected readonly emptyLine = '<p></p>';

  protected line(html: string): string {
    return `<p>${html}</p>`;
  }

  protected mention(id: string, name: string): string {
    return `<span class="mention" data-type="mention" data-id="${id}" data-label="${name}">@${name}</span>`;
  }

  protected link({ raw }: Tokens.Link | Tokens.Image): string {
    return escapeHtml(raw);
  }

  protected formula(source: string): string {
    return escapeHtml(source).replaceAll('\n', '</p><p>');
  }
}
