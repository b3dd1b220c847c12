import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '../../testing/fixtures';
import { SecretFile } from './secret-file';

const safeStorage = vi.hoisted(() => ({
  isEncryptionAvailable: vi.fn(),
  encryptString: (text: string) => Buffer.from(text).reverse(),
  decryptString: vi.fn((bytes: Buffer) => bytes.reverse().toString()),
}));
vi.mock('electron', () => ({ safeStorage }));

describe('SecretFile', () => {
  it.each(['secrets', 'secrets.copy'])('loses nothing with the file "%s"', (name) => {
    const folder = temporaryFolder();
    const file = new SecretFile(join(folder, 'secrets'));
    for (const damage of [rmSync, (path: string) => writeFileSync(path, '{"items":{"to')]) {
      file.write({ token: 'kept' });
      damage(join(folder, name));
      expect([file.isLocked(), file.read()]).toEqual([false, { token: 'kept' }]);
    }
  });

  it("uses the system's key store once there is one, and puts aside what that cannot open", () => {
    const folder = temporaryFolder();
    const file = new SecretFile(join(folder, 'secrets'));
    file.write({ token: 'plain words' });
    safeStorage.isEncryptionAvailable.mockReturnValue(true);
    file.write(file.read());
    expect(readFileSync(join(folder, 'secrets'), 'utf8')).not.toContain('plain words');
    expect(file.read()).toEqual({ token: 'plain words' });

    safeStorage.decryptString.mockImplementation(() => {
      throw new Error('locked');
    });
    expect([file.isLocked(), file.read(), readdirSync(folder)]).toEqual([
      true,
      {},
      ['secrets.copy.unreadable', 'secrets.unreadable'],
    ]);
  });
});
