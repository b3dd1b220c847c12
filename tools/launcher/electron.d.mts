export function installedElectron(): string | undefined;
