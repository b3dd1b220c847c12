import { createDecipheriv, randomBytes, scrypt } from 'node:crypto';
import { refuse } from '../http/exchange';
import type { Store } from '../store';

/** Tag, salt and IV follow the ciphertext, in this order and each of this length. */
const PART = 16;

/** Reads the machine ids that desktops send enciphered under the password of the remote configuration. */
export class MachineIds {
  private readonly password: string;

  constructor(store: Store) {
    this.password = store.constant('device-password', () => randomBytes(32).toString('base64'));
  }

  get remoteConfig(): { device_aes_password: string; device_aes_version: string } {
    return { device_aes_password: this.password, device_aes_version: '1' };
  }

  async decrypt(encrypted: string): Promise<string> {
    const bytes = Buffer.from(encrypted, 'base64');
    try {
      const key = await this.keyFor(bytes.subarray(-2 * PART, -PART));
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(-PART), { authTagLength: PART });
      decipher.setAuthTag(bytes.subarray(-3 * PART, -2 * PART));
      return Buffer.concat([decipher.update(bytes.subarray(0, -3 * PART)), decipher.final()]).toString();
    } catch {
      return refuse(400, 'the device id cannot be read');
    }
  }

  private keyFor(salt: Buffer): Promise<Buffer> {
    return new Promise((resolve, reject) => {
      const cost = { N: 16384, r: 8, p: 1 };
      scrypt(Buffer.from(this.password, 'base64'), salt, 32, cost, (error, key) => (error ? reject(error) : resolve(key)));
    });
  }
}
