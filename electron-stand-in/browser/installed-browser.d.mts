export function findOnPath(program: string): string | undefined;

/** An installed Chromium, Chrome or Edge. */
export function findBrowser(): string | undefined;

/** A browser refuses to run as root with its sandbox; the second flag hides the bar that warns of it. */
export const rootFlags: string[];

/** What the browser draws on where there is no screen. */
export const virtualScreen: { x: number; y: number; width: number; height: number };

export const hasScreen: boolean;
