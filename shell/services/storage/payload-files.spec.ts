import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '../../testing/fixtures';
import { PayloadFiles } from './payload-files';

describe('PayloadFiles', () => {
  it("gives back its family's records, each by itself, and keeps them from other users and other folders", async () => {
    const outer = temporaryFolder();
    const folder = join(outer, 'temp');
    const send = vi.fn();
    const files = new PayloadFiles(folder, 'ack-payload', send);
    await files.sendAll();
    mkdirSync(folder);
    for (const id of ['ack-payload-1', 'ack-payload-2', 'ack-payload-3', 'other', '../ack-payload-4', '..', ''])
      files.save({ id, topic: 't' });
    writeFileSync(join(folder, 'ack-payload-5.json'), '{broken');
    files.remove('ack-payload-2');
    await files.sendAll();

    expect(send.mock.calls).toEqual([
      ['ack-payload-response', { data: [] }],
      ['ack-payload-response', { data: [{ id: 'ack-payload-1', topic: 't' }] }],
      ['ack-payload-response', { data: [{ id: 'ack-payload-3', topic: 't' }] }],
    ]);
    expect([readdirSync(outer), readdirSync(folder).length]).toEqual([['temp'], 4]);
    expect(statSync(join(folder, 'other.json')).mode & 0o077).toBe(0);
  });

  it('removes a record whose save arrives after its update', () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const folder = temporaryFolder();
    const files = new PayloadFiles(folder, 'message-payload', vi.fn());
    files.remove('message-payload-1');
    files.save({ id: 'message-payload-1' });
    vi.advanceTimersByTime(1000);
    expect(readdirSync(folder)).toEqual([]);
  });
});
