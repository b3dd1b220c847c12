/** The wash that keeps text readable on a wallpaper: white in the light theme, black in the dark one. Numbers are alphas. */
export interface OverlayTuning {
  base: number;
  layerTop: number;
  layerBottom: number;
  vignetteStrong: number;
  vignetteMid: number;
  vignetteSoft: number;
  vignetteFade: number;
  backdropFilter: string;
}

const NEUTRAL_LUMINANCE = 0.5;
const SAMPLE_SIZE = 8;

/** The picture's average luminance from 0 to 1; neutral when it can't be loaded or read back. */
export async function sampleImageLuminance(url: string, cache?: Map<string, number>): Promise<number> {
  const luminance = cache?.get(url) ?? (await measureLuminance(url).catch(() => NEUTRAL_LUMINANCE));
  cache?.set(url, luminance);
  return luminance;
}

/** The darker the wallpaper, the stronger the white wash. */
export function lightOverlayTuning(luminance: number): OverlayTuning {
  if (luminance >= 0.75) return tuning([0.1, 0.06, 0.04, 0.12, 0.06, 0.03, 0.01], 'brightness(1) saturate(0.99)');
  if (luminance >= 0.45) return tuning([0.16, 0.1, 0.08, 0.16, 0.09, 0.05, 0.02], 'brightness(0.995) saturate(0.99)');
  return tuning([0.22, 0.14, 0.1, 0.2, 0.12, 0.08, 0.03], 'brightness(0.985) saturate(0.99)');
}

/** The brighter the wallpaper, the stronger the black wash. */
export function darkOverlayTuning(luminance: number): OverlayTuning {
  if (luminance >= 0.65) return tuning([0.34, 0.26, 0.32, 0.3, 0.24, 0.18, 0.09], 'brightness(0.97) saturate(1.02)');
  if (luminance >= 0.4) return tuning([0.3, 0.24, 0.28, 0.28, 0.22, 0.16, 0.08], 'brightness(0.975) saturate(1.02)');
  return tuning([0.24, 0.18, 0.22, 0.24, 0.18, 0.12, 0.06], 'brightness(0.985) saturate(1.02)');
}

const PROPERTIES: [keyof OverlayTuning, string][] = [
  ['base', 'overlay-base-alpha'],
  ['layerTop', 'overlay-layer-top-alpha'],
  ['layerBottom', 'overlay-layer-bottom-alpha'],
  ['vignetteStrong', 'overlay-vignette-strong-alpha'],
  ['vignetteMid', 'overlay-vignette-mid-alpha'],
  ['vignetteSoft', 'overlay-vignette-soft-alpha'],
  ['vignetteFade', 'overlay-vignette-fade-alpha'],
  ['backdropFilter', 'backdrop-filter'],
];

export function applyOverlayTuning(element: HTMLElement, values: OverlayTuning, prefix: string): void {
  for (const [field, name] of PROPERTIES) element.style.setProperty(`--${prefix}-${name}`, String(values[field]));
}

/** Brings the theme's own wash back. */
export function clearOverlayTuning(element: HTMLElement, prefix: string): void {
  for (const [, name] of PROPERTIES) element.style.removeProperty(`--${prefix}-${name}`);
}

async function measureLuminance(url: string): Promise<number> {
  const image = Object.assign(new Image(), { crossOrigin: 'anonymous', src: url });
  await image.decode();
  const context = new OffscreenCanvas(SAMPLE_SIZE, SAMPLE_SIZE).getContext('2d', { willReadFrequently: true });
  if (!context) return NEUTRAL_LUMINANCE;
  context.drawImage(image, 0, 0, SAMPLE_SIZE, SAMPLE_SIZE);
  const { data } = context.getImageData(0, 0, SAMPLE_SIZE, SAMPLE_SIZE);
  let sum = 0;
  for (let i = 0; i < data.length; i += 4) sum += 0.2126 * data[i] + 0.7152 * data[i + 1] + 0.0722 * data[i + 2];
  return sum / (SAMPLE_SIZE * SAMPLE_SIZE * 255);
}

function tuning(alphas: number[], backdropFilter: string): OverlayTuning {
  const [base, layerTop, layerBottom, vignetteStrong, vignetteMid, vignetteSoft, vignetteFade] = alphas;
  return { base, layerTop, layerBottom, vignetteStrong, vignetteMid, vignetteSoft, vignetteFade, backdropFilter };
}
