/** Runs in the browser: the real services from the MQTT client to the database, without a view. */
import '@angular/compiler';
import { createApplication } from '@angular/platform-browser';
import { directoryProviders } from '@account/start-up/account.providers';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { getUserInformationFromUserObject, GroupCategory, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { DbOperationService } from '@db/db-operation.service';
import { toStoredMessage } from '@db/worker/message-places';
import { MQTT_CLIENT, MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { RelayCredentials } from '@relay/directory';
import { SignalManagerService } from '@relay/encryption/signal-manager.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import mqtt, { type IClientOptions } from 'mqtt';
import { BareStore } from '../database/bare-store';
import { longestHold, median, timed } from '../support/timing';
import { bundleOf, newDevice, nextEnvelope, OWN, SENDER } from './sample-messages';

let brokerPort = 0;
let onCopyLeft: () => void = () => undefined;

function connect(options: IClientOptions) {
  const client = mqtt.connect({ ...options, protocol: 'ws', host: '127.0.0.1', port: brokerPort });
  return client.on('packetsend', (packet) => packet.cmd === 'publish' && packet.topic.endsWith('/inbox') && onCopyLeft());
}

const credentials = {
  getMqttPersistentClient: () => 'persistent',
  getMqttNonPersistentClient: () => 'live',
  getMqttUserName: () => null,
  getMqttPassword: () => null,
};
const { injector } = await createApplication({
  providers: [
    directoryProviders,
    { provide: RelayCredentials, useValue: credentials },
    { provide: MQTT_CLIENT, useValue: () => Promise.resolve(connect) },
  ],
});
const users = injector.get(UserState);
const conversations = injector.get(ConversationListModel);

/** Signs in and connects. Gives the bundle with which the sender, whose key is known, starts its session. */
export async function start(port: number, identity_public_key: string) {
  brokerPort = port;
  users.setCurrentUserId(OWN.userId);
  users.setCurrentUserLinkId(OWN.linkId);
  injector.get(ProtectedStorage).setItem('signal_device_id', String(OWN.deviceId));
  users.setOrUpdateUserInState(SENDER, getUserInformationFromUserObject({ id: SENDER, device_id: 1, identity_public_key }));
  conversations.addOrUpdate({ id: SENDER, type: 'oneToOne' });
  const upload = await injector.get(SignalManagerService).initialize();
  injector.get(MessageInfoService).subcriptions();
  injector.get(MessageThreadService).init();
  injector.get(PayloadProcessorService).init();
  injector.get(MqttConnectorService).init();
  return bundleOf(upload!);
}

/** Begins to watch the page's thread; the function it gives ends that and tells the longest hold. */
export function watchHolds(): () => Promise<number> {
  let end: (value: unknown) => void;
  const hold = longestHold(() => new Promise((resolve) => (end = resolve)));
  return () => {
    end(null);
    return hold;
  };
}

/** Each message decrypted and put into the browser's store, one after another, and nothing else. */
export async function measureBareIntake(count: number): Promise<number> {
  const [sender, receiver, store] = await Promise.all([newDevice(), newDevice(), BareStore.open()]);
  await sender.startSession(OWN.userId, bundleOf(receiver.bundleUpload()));
  const envelopes = Array.from({ length: count }, () => nextEnvelope(sender));
  return timed(async () => {
    for (const { cipherType, msg } of envelopes) {
      const record = JSON.parse(await receiver.decrypt(SENDER, { type: cipherType, body: msg })) as RelayJson;
      await store.put([toStoredMessage({ ...record, conversationRefId: 'bare' })]);
    }
  });
}

/** One message into a group of that many devices: the first, which starts every session, and those after it. */
export async function measureFanOut(deviceCount: number) {
  const devices = await Promise.all(Array.from({ length: deviceCount }, newDevice));
  const members = devices.map((device, index) => {
    const upload = device.bundleUpload();
    const user = getUserInformationFromUserObject({
      ...upload,
      // The first one is the own phone.
      id: index === 0 ? OWN.linkId : `member-${index}`,
      device_id: 1,
      pre_key: upload.pre_keys[0],
    });
    users.setOrUpdateUserInState(user.id, user);
    return user.id;
  });
  const group = conversations.addOrUpdate({
    id: 'group',
    type: 'group',
    groupCategory: GroupCategory.small,
    members: [OWN.userId, ...members],
  });

  async function send() {
    const [began, times] = [performance.now(), [] as number[]];
    await new Promise((resolve, reject) => {
      onCopyLeft = () => times.push(performance.now() - began) === deviceCount && resolve(null);
      injector.get(OutgoingMessages).sendText(group, 'See you all on Saturday').catch(reject);
    });
    await settled();
    return { first: times[0], last: times[deviceCount - 1] };
  }

  await settled();
  const endWatch = watchHolds();
  const opening = await send();
  const later = [await send(), await send(), await send(), await send(), await send()];
  const usual = { first: median(later.map(({ first }) => first)), last: median(later.map(({ last }) => last)) };
  return { opening, usual, hold: await endWatch() };
}

/** Waits until the relay has confirmed all that was sent. */
async function settled(): Promise<void> {
  const tasks = injector.get(DbOperationService).pendingTaskTable;
  while ((await tasks.getAllPendingTask()).length > 0);
}

/** Unread messages are rightly remembered, so all are read first. In bytes. */
export async function heapWithAllRead(): Promise<number> {
  await injector.get(MessageInfoService).markAsRead(SENDER);
  await settled();
  const { gc, performance } = globalThis as unknown as { gc: () => void; performance: { memory: { usedJSHeapSize: number } } };
  gc();
  // The browser renews this figure only every 50 ms.
  await new Promise((resolve) => setTimeout(resolve, 200));
  gc();
  return performance.memory.usedJSHeapSize;
}
