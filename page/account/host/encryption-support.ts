/** False in browsers from before 2025: they lack one or both of the curves that the encryption of messages is built on. */
export async function canEncryptMessages(): Promise<boolean> {
  const { subtle } = crypto;
  const keys = [subtle.generateKey('X25519', false, ['deriveBits']), subtle.generateKey('Ed25519', false, ['sign'])];
  return Promise.all(keys).then(
    () => true,
    () => false,
  );
}
