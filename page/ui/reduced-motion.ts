/** For what moves by script. Styles take their durations from the tokens, which follow the same wish. */
export function prefersReducedMotion(): boolean {
  return matchMedia('(prefers-reduced-motion: reduce)').matches;
}
