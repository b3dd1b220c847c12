import { Injectable } from '@angular/core';

/** The floating windows and panels that are open and are no dialogs. */
@Injectable({ providedIn: 'root' })
export class ExtraOverlayRegistry {
  private readonly activeTokens = new Set<symbol>();
  private lastClosedAt = -Infinity;

  register(description: string): symbol {
    const token = Symbol(description);
    this.activeTokens.add(token);
    return token;
  }

  unregister(token: symbol): void {
    if (this.activeTokens.delete(token) && this.activeTokens.size === 0) this.lastClosedAt = Date.now();
  }

  /** A window that asks about the others names its own token. */
  hasActiveEntries(ownToken?: symbol): boolean {
    return [...this.activeTokens].some((token) => token !== ownToken);
  }

  /** An Escape or a click this soon after the last one closed was meant for it, not for the dialog below. */
  wasClosedRecently(withinMs = 250): boolean {
    return Date.now() - this.lastClosedAt <= withinMs;
  }

  clear(): void {
    for (const token of this.activeTokens) this.unregister(token);
  }
}
