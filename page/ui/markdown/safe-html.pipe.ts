import { inject, Pipe, type PipeTransform } from '@angular/core';
import { DomSanitizer, type SafeHtml } from '@angular/platform-browser';
import DOMPurify, { type Config } from 'dompurify';

const ALLOWED: Config = {
  ALLOWED_TAGS:
    'p div span br b strong i em u s del code pre blockquote ul ol li h1 h2 h3 h4 h5 h6 table thead tbody tr th td a'.split(' '),
  ALLOWED_ATTR: ['class', 'data-mention', 'data-mentioneduserid', 'href', 'title', 'target', 'start'],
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

/** Matches the start of any markup but these few tags, spelled just so. Most messages hold no other. */
const BEYOND_PLAIN_TAGS = /<(?!div class="vm-text__line">|br>|\/div>|\/?(?:strong|em|s|code)>)/;

/** The one gate through which the HTML of a message reaches `[innerHTML]`. */
@Pipe({ name: 'safeHtml' })
export class SafeHtmlPipe implements PipeTransform {
  private readonly sanitizer = inject(DomSanitizer);

  transform(html: string | null | undefined): SafeHtml {
    return this.sanitizer.bypassSecurityTrustHtml(cleanMessageHtml(html ?? ''));
  }
}

export function cleanMessageHtml(html: string): string {
  if (!BEYOND_PLAIN_TAGS.test(html)) return html;
  const holder = inertDocument.createElement('div');
  holder.innerHTML = html;
  cleaner.sanitize(holder);
  return holder.innerHTML;
}
