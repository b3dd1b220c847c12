export function installStubs(folder: string): string;
export function freePort(): Promise<string>;
