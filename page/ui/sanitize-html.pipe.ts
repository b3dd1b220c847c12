import { Pipe, type PipeTransform, inject } from '@angular/core';
import { DomSanitizer, type SafeHtml } from '@angular/platform-browser';
import DOMPurify from 'dompurify';
import { svgOf } from './icon';
import { NAMED_ICONS } from './named-icons';

const ICONS = new Map<string, string>(Object.entries(NAMED_ICONS));

const ALLOWED_TAGS = 'a b blockquote br code del em i img li ol p pre s span strong u ul'.split(' ');
const ALLOWED_ATTR = ['alt', 'data-icon', 'dir', 'href', 'src', 'style'];

/** Cleans the markup of a preview or a name for `[innerHTML]`, and draws the icons that it names. */
@Pipe({ name: 'sanitizeHtml' })
export class SanitizeHtmlPipe implements PipeTransform {
  private readonly sanitizer = inject(DomSanitizer);

  transform(markup: string | null | undefined): SafeHtml {
    return this.sanitizer.bypassSecurityTrustHtml(cleanPreview(markup ?? ''));
  }
}

export function cleanPreview(markup: string): string {
  if (!markup.includes('<')) return markup;
  const body = DOMPurify.sanitize(markup, {
    ALLOWED_TAGS,
    ALLOWED_ATTR,
    ALLOW_DATA_ATTR: false,
    RETURN_DOM: true,
  }) as HTMLElement;
  body.querySelectorAll<HTMLElement>('[style]').forEach(keepColourOnly);
  body.querySelectorAll<HTMLElement>('span[data-icon]').forEach(drawIcon);
  return body.innerHTML;
}

/** Any other style would let a stranger's text lay itself over the page. */
function keepColourOnly(element: HTMLElement): void {
  const { color } = element.style;
  element.removeAttribute('style');
  if (color && element.dataset['icon']) element.style.color = color;
}

function drawIcon(element: HTMLElement): void {
  const icon = ICONS.get(element.dataset['icon'] ?? '');
  if (!icon) return element.remove();
  element.className = 'vm-icon vm-icon--inline';
  element.innerHTML = svgOf(icon);
}
