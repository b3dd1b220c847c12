/*
 * Adds people, messages, teams, a group and waiting lines in the amounts asked for, on top of the
 * seeded accounts. Messages of the past go through a Chronicle straight into Ana's phone, whereas
 * the queued ones are sent by Ben's device. New people are created first, since the history is
 * spread over their conversations.
 */
import { randomUUID } from 'node:crypto';
import { GroupCategory, SMALL_GROUP_CAPACITY } from '@core/records';
import type { SwitchValues } from '../control/switches';
import type { Stage } from '../device/stage';
import type { Cast } from '../people/cast';
import type { Services } from '../services';
import { Chronicle } from './chronicle';
import { createCrowd } from './directory';
import { seeded } from './ids';

const BETWEEN_MESSAGES = 1000;

/** Gives Ana's account the bulk that measurements need. */
export class Filler {
  constructor(
    private readonly services: Services,
    private readonly stage: Stage,
    private readonly cast: Cast,
  ) {}

  /** Gives the ids of the new conversations, and of the group "Crowd" when `members` were asked for. */
  async fill(amounts: SwitchValues['many']): Promise<{ conversationIds: string[]; groupId?: string }> {
    // `messages` falls back to `conversations`, which must therefore stand before it: 50
    // conversations alone get one message each.
    const { conversations = 0, messages = conversations, members = 0, teams = 0, queued = 0 } = amounts;
    const { accounts } = this.services;
    const { phone } = await this.cast.person(seeded.ana);
    const people = createCrowd(accounts, conversations);
    for (const { linkId: id, fullName, phone: number } of people) {
      accounts.addContact(seeded.ana, id);
      // The account's contacts and the phone's own are separate lists, so both are filled.
      phone.contacts.set(id, { id, fullName, phone: number, hasInContact: 1, isSignedUp: 1 });
    }
    const conversationIds = people.map(({ linkId }) => linkId);
    // Without new people all messages go to the conversation with Ben. The list must not be empty,
    // as addHistory divides by its length.
    await this.addHistory(conversations ? conversationIds : [seeded.ben], messages);
    for (let number = 1; number <= teams; number++) this.services.teams.create(seeded.ana, `Team ${number}`);
    const lines = Array.from({ length: queued }, (_, index) => ({ msg: `Message ${index + 1}` }));
    if (queued) await (await this.cast.person(seeded.ben)).device.send(seeded.ana, lines);
    return { conversationIds, groupId: members ? this.addGroup(members) : undefined };
  }

  /** Puts that many read messages into Ana's phone, spread over the conversations, up to now. Each counts from "History 1". */
  async addHistory(conversationIds: string[], count: number): Promise<void> {
    const chronicle = new Chronicle(this.services, this.stage);
    // One message per second, the last of them a second before now.
    const start = Date.now() - count * BETWEEN_MESSAGES;
    for (let index = 0; index < count; index++) {
      const conversationId = conversationIds[index % conversationIds.length];
      // The conversations take turns. With two of them, indexes 0 and 1 are "History 1" in each, 2
      // and 3 are "History 2".
      const number = Math.floor(index / conversationIds.length) + 1;
      const group = this.services.groups.find(conversationId);
      // In a group the first member other than Ana speaks; otherwise the conversation's id is the
      // person's own.
      const other = group?.members.find((linkId) => linkId !== seeded.ana) ?? conversationId;
      // Every third message is Ana's. A person's line to her names Ana as the conversation, as its
      // writer sees it.
      const [from, to] = number % 3 === 0 ? [seeded.ana, conversationId] : [other, group?.id ?? seeded.ana];
      chronicle.write(from, to, start + index * BETWEEN_MESSAGES, `History ${number}`);
    }
    // Only Ana's phone is handed over, so the other people's phones hold none of this history.
    await chronicle.commit([(await this.cast.person(seeded.ana)).phone]);
  }

  private addGroup(size: number): string {
    // Ben and Ana take two of the places: a size of 10 needs 8 more, and a size of 1 still gives a
    // group of two.
    const crowd = createCrowd(this.services.accounts, Math.max(0, size - 2)).map(({ linkId }) => linkId);
    const category = size > SMALL_GROUP_CAPACITY ? GroupCategory.large : GroupCategory.small;
    const members = [seeded.ben, seeded.ana, ...crowd];
    return this.services.groupActions.create({ id: randomUUID(), name: 'Crowd', category, owner: seeded.ben, members }).id;
  }
}
