import { join } from 'node:path';
import { app, dialog } from 'electron';
import { SecretFile } from '../services/storage/secret-file';
import { appInfo } from './app-info';
import { eLogger } from './logger';

const [QUIT, SIGN_IN_AGAIN] = [0, 1];

/** The page's secrets. They lie beside its database, which is worth nothing without these keys. */
export function protectedStorage(): SecretFile {
  return new SecretFile(join(app.getPath('sessionData'), 'protected-storage'));
}

/** A page without its secrets takes itself for signed out and deletes every message, so that is the user's to decide. */
export function mayStartPage(): boolean {
  if (!protectedStorage().isLocked()) return true;
  eLogger.error('The key store of the system does not open the protected storage');
  const answer = dialog.showMessageBoxSync({
    type: 'warning',
    title: appInfo.appTitle,
    message: `${appInfo.appTitle} cannot open its keys`,
    detail: "Unlock your system's key store and start the program again. Signing in again removes the messages on this computer.",
    buttons: ['Quit', 'Sign In Again'],
    defaultId: QUIT,
    cancelId: QUIT,
  });
  return answer === SIGN_IN_AGAIN;
}
