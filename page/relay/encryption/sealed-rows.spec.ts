import { ProtectedStorage } from '@core/shell/protected-storage';
import { DbOperationService } from '@db/db-operation.service';
import { TestDatabase } from '@db/testing/test-database';
import { TestDevice } from '../testing/test-device';
import { RowSealer } from './row-sealer';
import { SealedRows } from './sealed-rows';

describe('SealedRows', () => {
  let device: TestDevice;
  let rows: SealedRows;

  async function restart(): Promise<void> {
    device.restart();
    rows = device.get(SealedRows);
    await rows.open();
  }

  beforeEach(async () => {
    device = await TestDevice.registered();
    rows = device.get(SealedRows);
  });

  afterEach(() => device.get(ProtectedStorage).clear());

  it('writes what a failed write has left together with the next change', async () => {
    device.get(TestDatabase).failsWhen = () => true;
    rows.put('first', 1);
    rows.remove('registrationId');
    await expect(rows.flush()).rejects.toThrow();

    device.get(TestDatabase).failsWhen = () => false;
    rows.put('second', 2);
    await rows.flush();
    await restart();
    expect(['first', 'second', 'registrationId'].map((id) => rows.get(id))).toEqual([1, 2, undefined]);
  });

  it('gives up a write that signing out overtakes', async () => {
    rows.put('late', 1);
    const written = rows.flush();
    rows.close();
    expect(() => rows.put('later', 1)).toThrow();
    await written;
    await restart();
    expect(rows.get('late')).toBeUndefined();
  });

  it.each([6, 60_000])('seals each value of %i bytes anew, and opens none that was moved to another row', async (length) => {
    const [seal, secret] = [device.get(RowSealer).start(), 's'.repeat(length)];
    const [value, again] = [await seal('own', secret), await seal('own', secret)];
    expect([...again.iv]).not.toEqual([...value.iv]);

    await device.get(DbOperationService).signalTable.commit(['own', 'other'].map((id) => ({ id, value })));
    await restart();
    expect([rows.get('own'), rows.get('other'), rows.unreadableIds]).toEqual([secret, undefined, ['other']]);
  });
});
