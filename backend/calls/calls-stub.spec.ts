import { type AddressInfo, connect, type Server } from 'node:net';
import { RestClient } from '../device/rest-client';
import { seeded } from '../seed/ids';
import { eventually, startTestBackend, TestDesktop } from '../testing/test-desktop';
import type { CallRoom } from './call-rooms';
import { startCallsStub } from './calls-stub';

it('opens a room for requests that run together, which a guest with the code joins', async () => {
  const backend = await startTestBackend();
  const desktop = await TestDesktop.signIn(backend);
  const rest = new RestClient(backend.deployment, desktop.tokens.access_token);
  await backend.control.switch('calls-stub', 113, { times: 1 });
  expect(await startCallsStub(rest, 0)).toBe(113);

  const printed = vi.spyOn(console, 'log').mockImplementation(() => undefined);
  const server = (await startCallsStub(rest, 0)) as Server;
  onTestFinished(() => void server.close());
  const call = { requestType: 0, payload: { groupId: seeded.design, callType: 1, participantList: [{ name: '}{' }] } };
  connect((server.address() as AddressInfo).port, '127.0.0.1').end(`{"requestType":1,"payload":{}}${JSON.stringify(call)}`);
  const rooms = () => desktop.heard<CallRoom>('/call_events');
  await eventually(() =>
    expect(rooms()).toMatchObject([{ sequence: 1, group_name: 'Design', participants: [{ user_id: desktop.userId }] }]),
  );
  expect(printed.mock.calls.flat()).toEqual(['settings', 'call']);

  const address = `${backend.deployment.videoAppBaseUrl.replace('app.localhost', '127.0.0.1')}/room/${rooms()[0].initial_room_id}?code=`;
  const join = (code: string) => fetch(address + code, { method: 'POST', body: new URLSearchParams({ name: 'Edie' }) });
  expect((await join('wrong')).status).toBe(403);
  expect(await (await join(rooms()[0].web_password)).text()).toContain('Leave');
  await eventually(() => expect(rooms()[1].participants[1]).toMatchObject({ user_role: 'WEB_USER', web_user_name: 'Edie' }));
});
