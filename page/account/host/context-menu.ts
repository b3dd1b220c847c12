import type { ContextMenuRequest, SpellChecker } from '@core/records';
import { isMacPlatform } from '@core/device/platform';

const MOST_SUGGESTIONS = 5;
const PLAIN_FIELD = 'textarea, input:not([type="checkbox"], [type="radio"])';

/** What the shell's menu must offer for a right-click on this element. Selects the misspelt word or link that the menu is about. */
export function contextMenuRequestFor(target: Element, spellChecker: SpellChecker): ContextMenuRequest {
  if (target.matches(PLAIN_FIELD)) return { value: 'text-area' };
  const selection = getSelection();

  if (target.closest('[contenteditable="true"]')) {
    const word = selection?.rangeCount ? wordAt(selection.getRangeAt(0)) : undefined;
    const suggestions = (word && spellChecker.getSpellCheckerSuggestions(word.toString())) ?? [];
    // The one that is chosen takes the place of what is selected. So would a paste, which must not cost a word that is right.
    if (word && suggestions.length > 0)
      selection?.setBaseAndExtent(word.startContainer, word.startOffset, word.endContainer, word.endOffset);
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

/** The single word that is selected or holds the caret. */
function wordAt(selected: Range): Range | undefined {
  const word = selected.cloneRange();
  const { startContainer: text, startOffset: caret } = selected;
  if (selected.collapsed && text instanceof Text) {
    word.setStart(text, text.data.slice(0, caret).search(/[\p{L}\p{M}'’]*$/u));
    word.setEnd(text, caret + text.data.slice(caret).search(/[^\p{L}\p{M}'’]|$/u));
  }
  return /^\S+$/.test(word.toString()) ? word : undefined;
}
