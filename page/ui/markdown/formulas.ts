/** Limits on what a stranger's formula may do: size in em, macro expansions, characters. */
const MAX_SIZE = 10;
const MAX_EXPAND = 200;
const MAX_LENGTH = 2000;

/**
 * Typesets the formulas of a rendered message. This comes after the cleaning, so the cleaning need not let styles
 * through. A formula that can't be read stays as it was written.
 */
export async function typesetFormulas(message: Element): Promise<void> {
  const formulas = message.querySelectorAll('.formula');
  if (formulas.length === 0) return;
  const { default: katex } = await import('katex');
  for (const formula of formulas) {
    const source = formula.textContent;
    if (formula.childElementCount > 0 || source.length > MAX_LENGTH) continue;
    try {
      katex.render(source.replace(/^\$+|\$+$/g, ''), formula as HTMLElement, {
        displayMode: source.startsWith('$$'),
        output: 'html',
        strict: false,
        trust: false,
        maxSize: MAX_SIZE,
        maxExpand: MAX_EXPAND,
      });
      formula.setAttribute('role', 'math');
      formula.setAttribute('aria-label', source);
    } catch {
      formula.textContent = source;
    }
  }
}
