import { type CipherMessage, type KeyPair, type KeyPairSource, type PreKeyBundle, ProtocolError, type Registration } from '..';
import { generateKeyPair } from '../curve';
import recorded from './vectors.json';

/** Whatever can take the part of one side in a recorded case. */
export interface Player {
  startSession(address: string, bundle: PreKeyBundle): Promise<void>;
  encrypt(address: string, plaintext: string): CipherMessage | Promise<CipherMessage>;
  decrypt(address: string, message: CipherMessage): Promise<string>;
  forget(address: string): unknown;
}

export type PlayerFactory = (registration: Registration, drawKeyPair: KeyPairSource) => Player | Promise<Player>;

interface RecordedKey {
  private: string;
  public33: string;
}

interface Side {
  address: string;
  registrationId: number;
  identity: RecordedKey;
  signedPreKey: RecordedKey & { id: number; signature: string };
  preKeys: (RecordedKey & { id: number })[];
}

interface Step extends CipherMessage {
  do: 'start' | 'send' | 'receive' | 'forget';
  side: string;
  peer: string;
  preKeyId?: number;
  keyPairs?: RecordedKey[];
  plaintext?: string | { repeat: string; times: number };
  error?: string;
}

interface Conversation {
  name: string;
  sides: Record<string, Side>;
  steps: Step[];
}

/** Recorded from an independent implementation of the protocol. All keys in it are made up. */
const vectors = recorded as unknown as {
  signatures: { name: string; identity: RecordedKey; signed: string; signature: string; valid: boolean }[];
  receive: { name: string; receiver: Side; sender: Side; messages: Step[] }[];
  conversations: Conversation[];
};

export const recordedSignatures = vectors.signatures;

export const recordedConversations: Conversation[] = [
  ...vectors.receive.map(({ name, receiver, sender, messages }) => ({
    name: `receiving: ${name}`,
    sides: { receiver, sender },
    steps: messages.map((message): Step => ({ ...message, do: 'receive', side: 'receiver', peer: 'sender' })),
  })),
  ...vectors.conversations,
];

/** Plays a conversation and gives, step by step, what came out beside what was recorded. */
export async function replay({ sides, steps }: Conversation, createPlayer: PlayerFactory) {
  const players = new Map<string, Player>();
  let keyPairsToDraw: KeyPair[] = [];
  const drawKeyPair = async () => keyPairsToDraw.shift() ?? generateKeyPair();

  const outcomes: unknown[] = [];
  for (const step of steps) {
    const player = players.get(step.side) ?? (await createPlayer(registrationOf(sides[step.side]), drawKeyPair));
    players.set(step.side, player);
    keyPairsToDraw = step.keyPairs?.map(keyPairOf) ?? [];
    try {
      outcomes.push(await play(player, step, sides[step.peer]));
    } catch (error) {
      if (!(error instanceof ProtocolError)) throw error;
      outcomes.push({ error: error.reason });
    }
  }
  return { outcomes, recorded: steps.map(recordedOutcomeOf) };
}

async function play(player: Player, step: Step, peer: Side): Promise<unknown> {
  switch (step.do) {
    case 'start':
      await player.startSession(peer.address, bundleOf(peer, step.preKeyId));
      return 'done';
    case 'forget':
      await player.forget(peer.address);
      return 'done';
    case 'send':
      return player.encrypt(peer.address, plaintextOf(step));
    case 'receive':
      return player.decrypt(peer.address, { type: step.type, body: step.body });
  }
}

function recordedOutcomeOf(step: Step): unknown {
  if (step.error) return { error: step.error };
  if (step.do === 'send') return { type: step.type, body: step.body };
  return step.do === 'receive' ? plaintextOf(step) : 'done';
}

function plaintextOf({ plaintext = '' }: Step): string {
  return typeof plaintext === 'string' ? plaintext : plaintext.repeat.repeat(plaintext.times);
}

function keyPairOf(key: RecordedKey): KeyPair {
  return { pubKey: key.public33, privKey: key.private };
}

function registrationOf({ identity, registrationId, signedPreKey, preKeys }: Side): Registration {
  return {
    identityKeyPair: keyPairOf(identity),
    registrationId,
    signedPreKey: { keyId: signedPreKey.id, keyPair: keyPairOf(signedPreKey), signature: signedPreKey.signature },
    preKeys: Object.fromEntries(preKeys.map((key) => [key.id, keyPairOf(key)])),
  };
}

function bundleOf({ identity, signedPreKey, preKeys }: Side, preKeyId?: number): PreKeyBundle {
  const preKey = preKeys.find((key) => key.id === preKeyId);
  return {
    identityKey: identity.public33,
    signedPreKey: { keyId: signedPreKey.id, publicKey: signedPreKey.public33, signature: signedPreKey.signature },
    preKey: preKey && { keyId: preKey.id, publicKey: preKey.public33 },
  };
}
