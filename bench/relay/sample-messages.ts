/*
 * Makes the devices, key bundles and encrypted envelopes that the relay measurements send. A
 * sender must have started a session with the own user id before an envelope can be made, since
 * the text is encrypted in that session.
 */
import { type EncryptedInboxEnvelope, MessageContentType, type RelayJson } from '@core/records';
import { readBundle } from '@relay/signal';
import { SignalDevice } from '@relay/signal/testing/signal-device';

export const OWN = { userId: 'my-desk', linkId: 'me', deviceId: 1 };
export const SENDER = 'ben';

/**
 * Shared by all senders in this module and raised before use, so the first message has number 1.
 */
let sequenceId = 0;

export function newDevice(): Promise<SignalDevice> {
  return SignalDevice.register(1);
}

export function bundleOf(upload: ReturnType<SignalDevice['bundleUpload']>) {
  // An upload carries a list of pre-keys, while a session starts from a single one; the first is
  // taken.
  return readBundle({ ...upload, pre_key: upload.pre_keys[0] })!;
}

/** The sender's next message, encrypted in its session with the own device. */
export function nextEnvelope(sender: SignalDevice, fields: Partial<RelayJson> = {}): EncryptedInboxEnvelope {
  const address = {
    messageId: crypto.randomUUID(),
    from: SENDER,
    fromLinkId: SENDER,
    receivers: [OWN.linkId],
    sequenceId: ++sequenceId,
  };
  // `fields` comes last and so replaces the defaults, but only inside the encrypted record. The
  // envelope's outer address keeps its own values.
  const record: RelayJson = {
    ...address,
    conversationRefId: '',
    senderName: 'Ben Ode',
    createAt: Date.now(),
    modifyAt: Date.now(),
    contentType: MessageContentType.text,
    msg: `Message ${sequenceId}: are we still meeting at the lake on Saturday, or has the plan changed?`,
    type: 'plaintext',
    contentJson: '',
    quoteJson: '',
    ...fields,
  };
  const { type, body } = sender.encrypt(OWN.userId, JSON.stringify(record));
  return { ...address, cipherType: type, msg: body, sessionId: 1, groupId: '', forwarded: false };
}
