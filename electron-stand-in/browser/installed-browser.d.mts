export function findOnPath(program: string): string | undefined;

/** An installed Chromium, Chrome or Edge. */
export function findBrowser(): string | undefined;

/** A browser refuses to run as root with its sandbox; the second flag hides the bar that warns of it. */
export const rootFlags: string[];

export const hasScreen: boolean;
