import { EventType, NO_PREFERENCES, type Preferences } from '@core/records';
import type { Store, Table } from '../store';
import type { Events } from './events';

export type PreferenceSubject = 'user' | 'group' | 'thread';

/** What a person has set for another person, a group or a thread. */
export class PreferenceBook {
  private readonly flags: Table<Preferences>;

  constructor(
    store: Store,
    private readonly events: Events,
  ) {
    this.flags = store.table('preferences');
  }

  get(linkId: string, subject: PreferenceSubject, id: string): Required<Preferences> {
    return { ...NO_PREFERENCES, ...this.flags.get(`${linkId}/${subject}/${id}`) };
  }

  change(linkId: string, subject: PreferenceSubject, id: string, prefs: Preferences): void {
    this.flags.set(`${linkId}/${subject}/${id}`, { ...this.get(linkId, subject, id), ...prefs });
    this.events.toPeople([linkId], EventType.userPreferenceUpdate, { target_type: subject, target_id: id, prefs });
  }
}
