import { join } from 'node:path';
import { app } from 'electron';
import { SecretFile } from '../services/storage/secret-file';

/** The page's session and secrets. They lie beside its database, which is worth nothing without these keys. */
export function protectedStorage(): SecretFile {
  return new SecretFile(join(app.getPath('sessionData'), 'protected-storage'));
}
