import { inject, Injectable } from '@angular/core';
import { environment } from '../environment';
import type { Bridge } from '../records';
import { ShellBridge } from './shell-bridge';

interface Store extends Pick<Storage, 'getItem' | 'removeItem' | 'clear'> {
  setItems(items: Readonly<Record<string, string>>): void;
}

const SECONDS_PER_DAY = 86_400;

/**
 * Keeps secrets, and whatever else makes a session: in the shell's encrypted file, or in a browser's cookies. A change is
 * durable when its call returns.
 */
@Injectable({ providedIn: 'root' })
export class ProtectedStorage implements Store {
  private readonly file = inject(ShellBridge).bridge.protectedStorage;
  private readonly store: Store = this.file ? new ShellStore(this.file) : new CookieStore();

  getItem(key: string): string | null {
    return this.store.getItem(key);
  }

  /** Throws when the value could not be kept; the former one then stays. */
  setItem(key: string, value: string): void {
    this.store.setItems({ [key]: value });
  }

  /** In the shell, all of them or none are kept, whenever the program ends. */
  setItems(items: Readonly<Record<string, string>>): void {
    this.store.setItems(items);
  }

  removeItem(key: string): void {
    this.store.removeItem(key);
  }

  clear(): void {
    this.store.clear();
  }
}

/** Reads from a copy, since every question to the shell stops the page. */
class ShellStore implements Store {
  private items: ReadonlyMap<string, string>;

  constructor(private readonly file: NonNullable<Bridge['protectedStorage']>) {
    this.items = new Map(Object.entries(file.read()));
  }

  getItem(key: string): string | null {
    return this.items.get(key) ?? null;
  }

  setItems(items: Readonly<Record<string, string>>): void {
    const entries = Object.entries(items);
    if (entries.some(([key, value]) => this.items.get(key) !== value)) this.replace([...this.items, ...entries]);
  }

  removeItem(key: string): void {
    if (this.items.has(key)) this.replace([...this.items].filter(([name]) => name !== key));
  }

  clear(): void {
    this.replace([]);
  }

  private replace(entries: [string, string][]): void {
    this.file.write(Object.fromEntries(entries));
    this.items = new Map(entries);
  }
}

class CookieStore implements Store {
  getItem(key: string): string | null {
    const value = this.cookies().get(encodeURIComponent(key));
    return value === undefined ? null : decodeURIComponent(value);
  }

  setItems(items: Readonly<Record<string, string>>): void {
    const seconds = environment.cookieOptions.expires * SECONDS_PER_DAY;
    for (const [key, value] of Object.entries(items)) this.write(encodeURIComponent(key), encodeURIComponent(value), seconds);
  }

  removeItem(key: string): void {
    this.write(encodeURIComponent(key), '', 0);
  }

  clear(): void {
    for (const name of this.cookies().keys()) this.write(name, '', 0);
  }

  private cookies(): Map<string, string> {
    return new Map([...document.cookie.matchAll(/([^=; ]+)=([^;]*)/g)].map(([, name, value]) => [name, value]));
  }

  private write(name: string, value: string, seconds: number): void {
    document.cookie = `${name}=${value}; path=${environment.cookieOptions.path}; max-age=${seconds}; samesite=strict; secure`;
  }
}
