/*
 * Gives tests a back end and a scripted desktop that talks to it over the real HTTP and MQTT
 * interfaces. Registering goes from the enciphered machine id through the sign-in page's grant to
 * tokens and credentials; connecting then opens two MQTT clients and subscribes. Incoming payloads
 * are kept raw, and those of the inbox are also decrypted in turn into `messages`. Sending goes
 * the other way, with one sealed copy for each receiving device. The helpers rely on the test
 * runner's globals and register their own clean-up, so they have to be called inside a running
 * test.
 */
import { createCipheriv, randomBytes, randomInt, randomUUID, scryptSync } from 'node:crypto';
import { connect, type MqttClient } from 'mqtt';
import {
  type ContactsPage,
  type Deployment,
  type EncryptedInboxEnvelope,
  type EventPayload,
  isEnvelope,
  isLiveTopic,
  type RegisterInfoResponse,
  type RelayJson,
  type RelayPayload,
  type RestGroup,
  type RestUser,
  type TokenAnswer,
} from '@core/records';
import { addressOf, readBundle } from '@relay/signal';
import { SignalDevice } from '@relay/signal/testing/signal-device';
import { completed, type Draft } from '../device/drafts';
import { seeded } from '../seed/ids';
import { type Backend, type BackendOptions, startBackend } from '../server';

/** A back end that wastes no time, for one test. */
export async function startTestBackend(options: BackendOptions = {}): Promise<Backend> {
  // The options come last, so a test can bring back any of the delays.
  const backend = await startBackend({ eventDelay: 0, typingTime: 1, cleoGreets: false, ...options });
  onTestFinished(() => backend.stop());
  return backend;
}

/** Waits until the check passes. */
export async function eventually(check: () => unknown): Promise<void> {
  // A failing check throws and is tried again after 10 ms. Its result is voided, so passing means
  // only that it did not throw.
  await expect.poll(async () => void (await check()), { interval: 10 }).toBeUndefined();
}

/**
 * The counterpart of `MachineIds.decrypt`: ciphertext, tag, salt and IV in this order, the last
 * three of 16 bytes each. The defaults of `scryptSync` equal the cost given there, and a change on
 * one side needs the same on the other. A UUID of 36 characters makes 84 bytes, or 112 characters
 * of base64.
 */
export async function encryptMachineId({ remoteConfigUrl }: Deployment, machineId: string): Promise<string> {
  const { device_aes_password } = (await (await fetch(remoteConfigUrl)).json()) as { device_aes_password: string };
  const [salt, iv] = [randomBytes(16), randomBytes(16)];
  const cipher = createCipheriv('aes-256-gcm', scryptSync(Buffer.from(device_aes_password, 'base64'), salt, 32), iv);
  return Buffer.concat([cipher.update(machineId), cipher.final(), cipher.getAuthTag(), salt, iv]).toString('base64');
}

/** Presses "Continue" on the sign-in page. */
export async function fetchGrant({ loginUrl }: Deployment, account: string, encryptedId: string): Promise<string> {
  // The account travels in the form and the device id in the query, as when a browser posts the
  // page's form. The id is escaped because a plus sign from base64 would be read as a space.
  const form = { method: 'POST', body: new URLSearchParams({ account }) };
  const page = await (await fetch(`${loginUrl}&device_id=${encodeURIComponent(encryptedId)}`, form)).text();
  // Takes the token from the first link in the page. A refusal holds no link, and the test then
  // fails here with a type error.
  return /token=([\w.-]+)/.exec(page)![1];
}

export async function callApi<Body>(deployment: Deployment, token: string, method: string, path: string, body?: object) {
  // Helper paths live under a base address of their own.
  const base = path.startsWith('/helpers/') ? deployment.handlerApiBaseUrl : deployment.apiBaseUrl;
  const response = await fetch(base + path, {
    method,
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
  });
  // The answer has to be JSON whatever its status, or this throws; the status itself is left to
  // the test.
  return { status: response.status, body: (await response.json()) as Body };
}

/** The least of a desktop: it signs in on the page, registers, and keeps all that arrives. */
export class TestDesktop {
  readonly messages: RelayJson[] = [];
  /**
   * The upper bound is exclusive, so the id lies between 1 and 2³¹ − 1.
   */
  readonly deviceId = randomInt(1, 2 ** 31);
  /**
   * Set by `register`, and the two clients below by `connect`; until then they are undefined in
   * spite of their types.
   */
  credentials!: RegisterInfoResponse;
  persistent!: MqttClient;
  live!: MqttClient;
  /** One after another, since the session moves on with each. */
  private lastReading: Promise<unknown> = Promise.resolve();
  /**
   * Payloads as they came, so an inbox message may still be an envelope here.
   */
  private readonly arrived: { topic: string; payload: unknown }[] = [];

  private constructor(
    private readonly deployment: Deployment,
    readonly tokens: TokenAnswer,
    readonly signal: SignalDevice,
  ) {}

  /** Registered, and not yet connected. */
  static async register(
    { deployment }: Backend,
    account: string = seeded.ana,
    machineId: string = randomUUID(),
  ): Promise<TestDesktop> {
    // The same enciphered id goes to the page and to the token request, as the grant is issued for
    // one machine.
    const device_id = await encryptMachineId(deployment, machineId);
    const grant = await fetchGrant(deployment, account, device_id);
    const tokens = await callApi<TokenAnswer>(deployment, grant, 'POST', '/auth/token', { device_id, device_type: 'linux' });
    const desktop = new TestDesktop(deployment, tokens.body, await SignalDevice.register(8));
    // Uploads the public keys that others need to write to this desktop. The answer holds the user
    // id, the client ids and the MQTT password that `connect` uses.
    const request = { ...desktop.signal.bundleUpload(), device_id: desktop.deviceId, device_type: 'linux', gcm_id: machineId };
    desktop.credentials = (await desktop.call<RegisterInfoResponse>('POST', '/user/register-info', request)).body;
    return desktop;
  }

  static async signIn(backend: Backend, account?: string, machineId?: string): Promise<TestDesktop> {
    const desktop = await TestDesktop.register(backend, account, machineId);
    await desktop.connect();
    return desktop;
  }

  get userId(): string {
    return this.credentials.user_id;
  }

  get events(): EventPayload[] {
    return this.heard('/events');
  }

  call<Body = unknown>(method: string, path: string, body?: object) {
    return callApi<Body>(this.deployment, this.tokens.access_token, method, path, body);
  }

  /**
   * Unwraps the `success` field. A refusal without one gives undefined rather than an error.
   */
  async get<Body>(path: string): Promise<Body> {
    return (await this.call<{ success: Body }>('GET', path)).body.success;
  }

  async connect(): Promise<void> {
    const { link_id, mqtt_persistent_client, mqtt_non_persistent_client } = this.credentials;
    // The persistent client asks the broker to keep its session, the live one starts afresh. Both
    // have to be assigned before `subscribe`, which picks one of them by topic.
    [this.persistent, this.live] = await Promise.all([
      this.open(mqtt_persistent_client, false),
      this.open(mqtt_non_persistent_client, true),
    ]);
    const own = ['inbox', 'events', 'read', 'delivered', 'typing', 'call_events'].map((suffix) => `${this.userId}/${suffix}`);
    await this.subscribe(...own, `${link_id}/relay/downstream`, `${link_id}/relay/live_downstream`);
  }

  /**
   * Without reconnecting, a refused or lost connection shows in the test instead of being mended
   * unseen. A test may pass another password to see it refused.
   */
  open(clientId: string, clean: boolean, password = this.credentials.mqtt_password): Promise<MqttClient> {
    const client = connect({ ...this.deployment.mqtt, clientId, clean, username: this.userId, password, reconnectPeriod: 0 });
    onTestFinished(() => client.endAsync(true));
    client.on('message', (topic, content) => {
      const payload = JSON.parse(content.toString()) as RelayJson;
      this.arrived.push({ topic, payload });
      if (topic.endsWith('inbox')) {
        // Each reading waits for the one before, so `messages` keeps the order of arrival even if
        // a later one would decrypt faster.
        this.lastReading = this.lastReading.then(async () => this.messages.push(await this.read(payload)));
      }
    });
    // Whichever comes first settles the promise: a connection, an error or a close. The later
    // calls of `reject` then change nothing, but the error listener has to stay, since an error
    // event without one would throw.
    return new Promise((resolve, reject) => {
      client.once('connect', () => resolve(client)).on('error', reject);
      client.on('close', () => reject(new Error('closed')));
    });
  }

  /**
   * Resolves once the broker has acknowledged all the topics, so what is published afterwards is
   * not missed.
   */
  async subscribe(...topics: string[]): Promise<void> {
    await Promise.all(
      topics.map((topic) => (isLiveTopic(topic) ? this.live : this.persistent).subscribeAsync(topic, { qos: 1 })),
    );
  }

  async publish(topic: string, payload: object): Promise<void> {
    await (isLiveTopic(topic) ? this.live : this.persistent).publishAsync(topic, JSON.stringify(payload), { qos: 1 });
  }

  /** The payloads of all topics that end so. */
  heard<Payload>(ending: string): Payload[] {
    return this.arrived.filter(({ topic }) => topic.endsWith(ending)).map(({ payload }) => payload as Payload);
  }

  /**
   * Plain messages pass unchanged. For an envelope, the sender and its `sessionId` name the Signal
   * session to decrypt with.
   */
  async read(item: RelayJson | EncryptedInboxEnvelope): Promise<RelayJson> {
    if (!isEnvelope(item)) return item;
    const message = { type: item.cipherType, body: item.msg };
    return JSON.parse(await this.signal.decrypt(addressOf(item.from, item.sessionId), message)) as RelayJson;
  }

  /** Asks the phone, and waits for its answer. */
  async ask<Content>(query: Record<string, string>): Promise<RelayPayload<Content>> {
    const messageId = randomUUID();
    const { link_id } = this.credentials;
    // The query is spread last, so it can override any of the fields above it.
    await this.publish(`${link_id}/relay/upstream`, {
      messageType: 'QUERY',
      messageId,
      senderId: this.userId,
      linkId: link_id,
      ...query,
    });
    // The ending fits both the persistent and the live topic of the relay, so it does not matter
    // which one brings the answer. The message id tells it from answers to other questions.
    return vi.waitUntil(() => this.heard<RelayPayload<Content>>('downstream').find((answer) => answer.messageId === messageId), {
      timeout: 45_000,
      interval: 5,
    });
  }

  /** To a person or a small group. */
  async write(conversationId: string, draft: Draft | string): Promise<RelayJson> {
    // A conversation that is no group is looked up in the contacts, under the partner's link id
    // and the own one, so that the account's other devices get a copy too.
    const { link_id: linkId } = this.credentials;
    const group = await this.get<RestGroup | undefined>(`/v2/group/${conversationId}`);
    const { contacts } = await this.get<ContactsPage>('/v2/user/contacts');
    const devices =
      group?.members ?? contacts.filter((user) => [linkId, conversationId].includes(user.link_id)).map((user) => user.user_id);
    // The message takes the next number: after 41 it is sent as 42.
    const { sequence_id } = await this.get<{ sequence_id: number }>('/v2/messaging/sequence?cid=0');
    const message = completed(
      { conversationRefId: '', ...(typeof draft === 'string' ? { msg: draft } : draft) },
      { userId: this.userId, linkId, fullName: 'Ana Ruiz' },
      { conversationId, isGroup: !!group, sequenceId: sequence_id + 1, time: Date.now() },
    );
    // This desktop is left out, as it has the message already. The copies go out one after
    // another.
    for (const userId of devices.filter((id) => id !== this.userId))
      await this.publish(`${userId}/inbox`, await this.seal(userId, message));
    return message;
  }

  /** The copy for one device. `reader` may look it up when this one has signed out. */
  async seal(userId: string, message: RelayJson, reader: TestDesktop = this): Promise<object> {
    // The profile is asked for together with the keys that a first message needs.
    const user = await reader.get<RestUser>(`/v2/user/${userId}?share-prekey=true`);
    const address = addressOf(userId, user.device_id!);
    // Keys are read only for the first message to a device; later ones go on in the session it
    // started. Encrypting needs that session.
    if (!this.signal.hasSession(address)) await this.signal.startSession(address, readBundle(user)!);
    const { type, body } = this.signal.encrypt(address, JSON.stringify(message));
    const { from, fromLinkId, messageId, sequenceId, receivers, groupId = '' } = message;
    // The receiver builds the address for decrypting from this id, so it has to be the sender's
    // device and not the receiver's.
    const envelope = { cipherType: type, msg: body, sessionId: this.deviceId };
    return { ...envelope, from, fromLinkId, messageId, sequenceId, receivers, groupId };
  }

  /** Writes, and waits for the next message that arrives. */
  async answerTo(conversationId: string, text: string): Promise<RelayJson> {
    // Taken before writing, so that a quick answer is not missed: with three messages present it
    // waits for the one at index 3.
    const index = this.messages.length;
    await this.write(conversationId, text);
    return vi.waitUntil(() => this.messages[index], { timeout: 45_000, interval: 5 });
  }
}
