/** Colours are "#" and six upper-case hexadecimal digits. */

const MIN_CONTRAST = 4.5;
const VALUE_STEP = 0.02;
const MAX_STEPS = 52;

/** Brings three or six digits, with or without "#", into the one form; anything else gives the fallback. */
export function normalizeColour(text: string | null | undefined, fallback: string): string {
  const digits = (text || '').trim().replace('#', '');
  const six = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits;
  return /^[0-9a-f]{6}$/i.test(six) ? `#${six.toUpperCase()}` : fallback;
}

/** Relative luminance by WCAG 2.0, from 0 to 1. */
export function luminanceOf(colour: string): number {
  const [red, green, blue] = channelsOf(colour).map((channel) => {
    const share = channel / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

export function contrastOf(one: string, other: string): number {
  const luminances = [luminanceOf(one), luminanceOf(other)];
  return (Math.max(...luminances) + 0.05) / (Math.min(...luminances) + 0.05);
}

/** Darkens or brightens a background until the text reads on it, keeping hue and saturation. */
export function readableBehind(text: string, background: string, fallback: string): string {
  if (contrastOf(background, text) >= MIN_CONTRAST) return background;

  const step = luminanceOf(text) >= 0.5 ? -VALUE_STEP : VALUE_STEP;
  let value = Math.max(...channelsOf(background)) / 255;
  for (let count = 0; count < MAX_STEPS; count++) {
    value = Math.min(1, Math.max(0, value + step));
    const candidate = withValue(background, value);
    if (contrastOf(candidate, text) >= MIN_CONTRAST) return candidate;
    if (value === 0 || value === 1) break;
  }
  return fallback;
}

/** Sets the V of HSV, which scales all channels alike. */
function withValue(colour: string, value: number): string {
  const channels = channelsOf(colour);
  const largest = Math.max(...channels);
  const scaled = channels.map((channel) => Math.round(255 * value * (largest ? channel / largest : 1)));
  return `#${scaled.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`.toUpperCase();
}

function channelsOf(colour: string): number[] {
  return [1, 3, 5].map((start) => parseInt(colour.slice(start, start + 2), 16));
}
