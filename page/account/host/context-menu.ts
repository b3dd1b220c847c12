import type { ContextMenuRequest, SpellChecker } from '@core/records';
import { isMacPlatform } from '@core/device/platform';

const MOST_SUGGESTIONS = 5;
const PLAIN_FIELD = 'textarea, input:not([type="checkbox"], [type="radio"])';

/** What the shell's menu must offer for a right-click on this element. Selects the word or link that the menu is about. */
export function contextMenuRequestFor(target: Element, spellChecker: SpellChecker): ContextMenuRequest {
  if (target.matches(PLAIN_FIELD)) return { value: 'text-area' };
  const selection = getSelection();

  if (target.closest('[contenteditable="true"]')) {
    // Text that the user has selected stays so, to be cut or copied.
    if (selection?.isCollapsed) {
      selection.modify('move', 'forward', 'word');
      selection.modify('extend', 'backward', 'word');
    }
    const word = selection?.toString().trim() ?? '';
    const suggestions = /^\S+$/.test(word) ? (spellChecker.getSpellCheckerSuggestions(word) ?? []) : [];
    return { value: 'text-area', suggestionList: suggestions.slice(0, MOST_SUGGESTIONS) };
  }

  const link = target.closest('.web-link');
  if (link) {
    if (isMacPlatform()) selection?.selectAllChildren(link);
    return { value: 'web-link', message: link.getAttribute('href') ?? link.textContent };
  }

  // A message's text is paragraphs, lists and code as well as spans.
  const isText = !!target.closest('span, [data-message-id]');
  return isText ? { value: 'chat', isTextSelected: !!selection?.toString() } : { value: 'other' };
}
