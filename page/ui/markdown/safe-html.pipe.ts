import { inject, Injectable, Pipe, type PipeTransform } from '@angular/core';
import { DomSanitizer, type SafeHtml } from '@angular/platform-browser';
import DOMPurify, { type Config } from 'dompurify';

const ALLOWED: Config = {
  ALLOWED_TAGS:
    'p div span br b strong i em u s del code pre blockquote ul ol li h1 h2 h3 h4 h5 h6 table thead tbody tr th td a'.split(' '),
  ALLOWED_ATTR: ['class', 'data-mention', 'data-mentioneduserid', 'href', 'target', 'start'],
  ADD_URI_SAFE_ATTR: ['data-mention', 'data-mentioneduserid', 'target', 'start'],
  ALLOWED_URI_REGEXP: /^(?:https?|mailto|tel):/i,
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  IN_PLACE: true,
};

/** A cleaner of its own reads the rules once, not for every message. */
const cleaner = DOMPurify(window);
cleaner.setConfig(ALLOWED);
/** Nothing runs or loads in it. Given a string, the cleaner would make such a document for each message. */
const inertDocument = document.implementation.createHTMLDocument();

const MOST_REMEMBERED = 300;
const LONGEST_REMEMBERED = 2000;

/** What the cleaner made of the HTML shown last. A view that shows the same again provides it; the texts end with that view. */
@Injectable()
export class CleanedHtml {
  /** In the order of their last use. */
  private readonly results = new Map<string, string>();

  of(html: string): string {
    const cleaned = this.results.get(html) ?? cleanMessageHtml(html);
    this.results.delete(html);
    if (html.length <= LONGEST_REMEMBERED) this.results.set(html, cleaned);
    if (this.results.size > MOST_REMEMBERED) this.results.delete(this.results.keys().next().value!);
    return cleaned;
  }
}

/** The one gate through which the HTML of a message reaches `[innerHTML]`. */
@Pipe({ name: 'safeHtml' })
export class SafeHtmlPipe implements PipeTransform {
  private readonly sanitizer = inject(DomSanitizer);
  private readonly cleaned = inject(CleanedHtml, { optional: true });

  transform(html: string | null | undefined): SafeHtml {
    html ??= '';
    return this.sanitizer.bypassSecurityTrustHtml(this.cleaned?.of(html) ?? cleanMessageHtml(html));
  }
}

export function cleanMessageHtml(html: string): string {
  const holder = inertDocument.createElement('div');
  holder.innerHTML = html;
  cleaner.sanitize(holder);
  return holder.innerHTML;
}
