/*
 * Exercises the storage over both of its stores: cookies when the window has no bridge, and the
 * shell's file when a substitute bridge offers one.
 */
import { TestBed } from '@angular/core/testing';
import { ProtectedStorage } from './protected-storage';
import { ShellBridge } from './shell-bridge';

describe('ProtectedStorage', () => {
  it('keeps any text in cookies outside the shell', () => {
    const storage = TestBed.inject(ProtectedStorage);
    storage.setItem('a token', 'x=; ü');
    storage.setItem('other', '1');
    storage.removeItem('other');
    expect([storage.getItem('a token'), storage.getItem('other')]).toEqual(['x=; ü', null]);
    storage.clear();
    expect(storage.getItem('a token')).toBeNull();
  });

  it('keeps the former value when the shell cannot write', () => {
    const protectedStorage = {
      read: () => ({ token: 'old' }),
      write: () => {
        throw new Error('disk full');
      },
    };
    // The store is chosen while the service is constructed, so the override has to come before the
    // first `inject`.
    TestBed.overrideProvider(ShellBridge, { useValue: { bridge: { protectedStorage } } });
    const storage = TestBed.inject(ProtectedStorage);
    expect(() => storage.setItem('token', 'new')).toThrow('disk full');
    // The write throws before the copy in memory is replaced.
    expect(storage.getItem('token')).toBe('old');
  });
});
