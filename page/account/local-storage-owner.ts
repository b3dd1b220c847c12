import { getSessionId, removeAccountKeys, setSessionId } from '@core/device/stored-keys';
import type { ProtectedStorage } from '@core/shell/protected-storage';

/** Lay in local storage in earlier versions. */
const SESSION_KEYS = ['user_id', 'user_link_id', 'signal_device_id', 'mqtt_p_c', 'mqtt_n_p_c', 'mqtt_u', 'mqtt_cl', 'ws_u'];

/**
 * The browser writes local storage late, so after a crash it can be that of the session before. Protected storage says which
 * session this is; what local storage holds of another one goes. Call it before anything reads from there.
 */
export function matchLocalStorage(session: ProtectedStorage): void {
  if (!session.getItem('refresh_token')) return;
  if (!session.getItem('session_id')) session.setItems({ session_id: crypto.randomUUID(), ...takeOverSession(session) });
  const sessionId = session.getItem('session_id')!;
  // Without any id it was lost as a whole, and the start fetches anew what is missing.
  if (getSessionId() && getSessionId() !== sessionId) removeAccountKeys();
  setSessionId(sessionId);
}

function takeOverSession(session: ProtectedStorage): Record<string, string> {
  const stored = SESSION_KEYS.map((key) => [key, session.getItem(key) ?? localStorage.getItem(key) ?? ''] as const);
  for (const key of SESSION_KEYS) localStorage.removeItem(key);
  return Object.fromEntries(stored);
}
