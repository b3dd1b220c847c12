/** Parses JSON text; whatever does not parse comes back unchanged. `isValid` tells that text gave an object. */
export function tryParse(input: unknown): { value: unknown; isValid: boolean } {
  if (typeof input !== 'string') return { value: input, isValid: false };
  try {
    const value: unknown = JSON.parse(input);
    return { value, isValid: typeof value === 'object' };
  } catch {
    return { value: input, isValid: false };
  }
}

/** A plain record: no text, list or instance of a class. */
export function isJson(value: unknown): value is Record<string, unknown> {
  return !!value && typeof value === 'object' && Object.getPrototypeOf(value) === Object.prototype;
}

/** The record has the key as its own, with something other than null or the empty text. */
export function hasValue(record: object | null | undefined, key: string): boolean {
  if (!record || !Object.hasOwn(record, key)) return false;
  const value = (record as Record<string, unknown>)[key];
  return value !== undefined && value !== null && value !== '';
}
