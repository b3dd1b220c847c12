/*
 * Carries out the commands that a person obeys when one is the whole text of a message.
 * Person.react passes the lowered text to obey, which looks it up in the WORDS table, packs the
 * person, the message and two shortcuts into a cue, and runs the entry. The entries write through
 * the person's device or ask the back end for changes in that person's name. What they need to
 * know of earlier messages and groups comes from the phone's history and the address book, so
 * little is kept here between words.
 */
import { randomUUID } from 'node:crypto';
import { contentOf, GroupCategory, MessageContentType, type RelayJson, type RestGroup, type Success } from '@core/records';
import { namedOrigin } from '../addresses';
import { attachment, type AttachmentKind, type LinkedPage, webLink } from '../device/attachments';
import * as drafts from '../device/drafts';
import { RestError } from '../device/rest-client';
import { ARTICLE } from '../pages/preview-pages';
import type { Person } from './person';

/** One word at work: who obeys it, the message that said it, and the number after it. */
interface Cue {
  person: Person;
  message: RelayJson;
  conversationId: string;
  writer: { linkId: string; fullName: string };
  /**
   * Left undefined when no number was written, so that the word's own default applies.
   */
  amount?: number;
  say: (draft: drafts.Draft | string) => Promise<RelayJson>;
  request: <Answer>(method: string, path: string, body?: object) => Promise<Answer>;
}

/**
 * The result is awaited but not used, so an entry may return whatever its last call gives.
 */
type Word = (cue: Cue) => Promise<unknown>;

const HELP = `Write one of these as your whole message:

- **react**, **unreact**: an emoji on your message, and off again
- **quote**, **thread**, **mention**: an answer of that kind
- **edit**, **delete**: a message that changes or goes after 3 seconds
- **picture**, **video**, **voice**, **file**, **gif**, **contact**, **link**, **youtube**: I send one
- **note**, **task**: I send one, and change it when you say **done**
- **many 40**: that many messages in a row
- **type**: I type for 10 seconds
- **later**: I stop reading until you say **read**
- **offline 60**: I leave for that many seconds
- **group**: I make a group with you; there, try **rename**, **promote**, **demote**, **leave**, **kick**
- **invite**: a link to a group that you are not in
- **call**, **hang up**: a call begins, and ends
- **block**, **unblock**: no more receipts or answers, and back`;

/**
 * The help text promises 3 seconds here and 10 for typing, so it has to change along with these
 * two.
 */
const SECOND_THOUGHT = 3000;
const LONG_TYPING = 10_000;
const MOST_MESSAGES = 5000;
const GROUP_NAMES = ['Lunch club', 'Side project', 'Road trip', 'Film night'];
/**
 * Each is both the word to say and the kind handed to attachment, so a new kind becomes a word by
 * being added here.
 */
const FILE_WORDS: AttachmentKind[] = ['picture', 'video', 'voice', 'file', 'gif', 'contact'];

/** Does what the text asks, if it is one of the words. */
export async function obey(text: string, person: Person, message: RelayJson): Promise<boolean> {
  // "many 40" gives the name "many" and the amount "40". Without a match the whole text is the
  // name, so a bare "many" still works, while "help 3" is no word at all.
  const [, name = text, amount] = /^(many|offline) (\d+)$/.exec(text) ?? [];
  // A plain lookup would also find inherited members, and a message saying "constructor" would
  // then pass for a word.
  if (!Object.hasOwn(WORDS, name)) return false;
  const cue: Cue = {
    person,
    message,
    conversationId: message.conversationRefId,
    writer: { linkId: message.fromLinkId!, fullName: message.senderName ?? '' },
    amount: amount ? Number(amount) : undefined,
    say: (draft) => person.answer(message, draft),
    request: (method, path, body) => person.device.rest.request(method, path, body),
  };
  try {
    await WORDS[name](cue);
  } catch (error) {
    // A request that the back end refuses becomes an answer in the chat; any other error is passed
    // on.
    if (!(error instanceof RestError)) throw error;
    await cue.say(`I can't do that here: ${error.message}. Write "group" for a group of my own.`);
  }
  // True even after a refusal, since the caller would otherwise add small talk to the explanation.
  return true;
}

/**
 * The article is served by the back end itself, so its address depends on where that is running.
 */
export function articleAt(apiBaseUrl: string): LinkedPage {
  return { ...ARTICLE, url: namedOrigin(apiBaseUrl) + ARTICLE.path };
}

const FILM: LinkedPage = {
  url: 'https://www.youtube.com/watch?v=aqz-KE-bpKQ',
  title: 'A short film',
  description: 'It plays where the internet can be reached.',
};

const WORDS: Record<string, Word> = {
  help: ({ say }) => say(HELP),
  react: ({ say, message }) => say(drafts.reactionTo(message, '👍')),
  // Answers the reaction and not the message that said "unreact", so the withdrawal is sent to
  // where the reaction stands.
  unreact: (cue) => {
    const reaction = ownNewest(cue, MessageContentType.reaction);
    return reaction ? cue.person.answer(reaction, drafts.withdrawalOf(reaction)) : cue.say('Write "react" first.');
  },
  quote: ({ say, message }) => say(drafts.quoting(message, 'This is what you wrote.')),
  thread: ({ say, message }) => say({ ...drafts.inThreadOf(message), ...drafts.beside(message), msg: 'Let us go on in here.' }),
  mention: ({ say, writer }) => say(drafts.mention(`@[${writer.linkId}] could you have a look?`, writer)),
  edit: (cue) => thinkAgain(cue, 'See you at seven.', (sent) => drafts.editOf(sent, { msg: 'See you at eight.' })),
  delete: (cue) => thinkAgain(cue, 'This was meant for somebody else.', drafts.deletionOf),
  ...Object.fromEntries(
    FILE_WORDS.map((kind) => [
      kind,
      async (cue: Cue) => cue.say(await attachment(cue.person.device.rest, cue.conversationId, kind)),
    ]),
  ),
  link: async ({ say, person, conversationId }) =>
    say(await webLink(person.device.rest, conversationId, articleAt(person.stage.deployment.apiBaseUrl))),
  youtube: async ({ say, person, conversationId }) => say(await webLink(person.device.rest, conversationId, FILM)),

  note: ({ say, writer }) =>
    say(drafts.note({ title: 'Ideas for Friday', details: '- A shorter welcome\n- Larger pictures', labels: ['ideas'] }, writer)),
  task: ({ say, writer }) => {
    const duty = { noteType: 'Task', priority: 'HIGH', assignedTo: writer.linkId, allDay: drafts.dayAfter(2) } as const;
    return say(drafts.note({ title: 'Book the boat', details: 'For four, from six.', labels: ['weekend'], ...duty }, writer));
  },
  // Changes the newest note that the person sent here, whether plain or a task. The old content is
  // spread first because an edit carries the whole content: a task then gets status 1, and a plain
  // note a closing line.
  done: (cue) => {
    const note = ownNewest(cue, MessageContentType.note);
    if (!note) return cue.say('Write "note" or "task" first.');
    const content = contentOf(note);
    const change = content.noteType === 'Task' ? { taskStatus: 1 as const } : { details: `${content.details}\n\nAll done.` };
    return cue.person.answer(note, drafts.editOf(note, { contentJson: { ...content, ...change } }));
  },

  many: ({ person, message, conversationId, amount = 40 }) => {
    // "many 9000" sends 5000 messages, and their text says "of 5000" too, because the limit is
    // applied before the lines are made.
    const length = Math.min(amount, MOST_MESSAGES);
    const lines = Array.from({ length }, (_, index) => ({ ...drafts.beside(message), msg: `Message ${index + 1} of ${length}` }));
    return person.device.send(conversationId, lines);
  },
  type: ({ person, message, conversationId }) => person.type(conversationId, LONG_TYPING, drafts.beside(message).threadId),
  // Person.react has already stopped putting the conversation off; this reads what piled up in it
  // meanwhile.
  read: ({ person, conversationId }) => person.phone.read(conversationId),
  offline: async ({ person, amount = 60 }) => {
    await person.goOffline();
    // Node timers hold at most 2^31 - 1 milliseconds, nearly 25 days, and fire almost at once when
    // given more. "offline 9999999" would ask for 9,999,999,000, so it is cut to that limit.
    await person.stage.pause(Math.min(amount * 1000, 2 ** 31 - 1));
    await person.comeOnline();
  },

  group: async (cue) => {
    const { group_id } = await createGroup(cue);
    await cue.request('POST', `/v2/group/add-group-member/${group_id}`, { members: [cue.writer.linkId] });
    await cue.person.stage.pause(1000);
    // Sent directly and not with say, which would put the welcome into the conversation where the
    // word was written.
    await cue.person.device.send(group_id, [
      { msg: 'Welcome! Here you can try "rename", "promote", "demote", "leave" and "kick".' },
    ]);
  },
  rename: inGroup(({ request }, { group_id, group_name }) => {
    // Goes round the list: "Film night" at index 3 leads back to 0, "Lunch club". A name not in
    // the list has index -1 and leads there as well.
    const next = GROUP_NAMES[(GROUP_NAMES.indexOf(group_name) + 1) % GROUP_NAMES.length];
    return request('PUT', `/v2/group/${group_id}`, { group_name: next });
  }),
  promote: inGroup((cue) => changeRole(cue, 'admin')),
  demote: inGroup((cue) => changeRole(cue, 'member')),
  leave: inGroup(async ({ request, person, writer }, { group_id, owner }) => {
    // An owner hands the group to the writer first, while still a member of it, and is removed
    // only then.
    if (owner === person.linkId)
      await request('POST', '/v2/group/transfer-ownership', { group_id, target_user_id: writer.linkId });
    await request('POST', `/v2/group/remove-group-member/${group_id}`, { members: [person.linkId] });
  }),
  kick: inGroup(({ request, writer }, { group_id }) =>
    request('POST', `/v2/group/remove-group-member/${group_id}`, { members: [writer.linkId] }),
  ),
  invite: async (cue) => {
    const { addressBook } = cue.person.device;
    await addressBook.loadGroups();
    // A group whose members are not listed counts as one that the writer is not in. If none fits,
    // a new group is made, to which the writer is not added, so that the link has a use.
    const known = addressBook.knownGroups.find(({ members, share_url }) => share_url && !members?.includes(cue.writer.linkId));
    const { group_name, share_url } = known ?? (await createGroup(cue));
    await cue.say(`Join us in ${group_name}: ${cue.person.stage.deployment.appBaseUrl}${share_url}`);
  },

  call: async ({ request, say, conversationId }) => {
    // The room comes first: if it is refused, the line about the call is never sent.
    await request('POST', '/voip/rooms', { conversation_id: conversationId, call_type: 'video' });
    await say(drafts.callLine(true));
  },
  'hang up': async ({ request, message, person, writer }) => {
    type Room = { room_id: string; group_id: string; participants: { link_id: string }[] };
    const { rooms } = await request<{ rooms: Room[] }>('GET', '/voip/in-progress-rooms');
    const callers = [person.linkId, writer.linkId];
    // One-to-one rooms have an empty group id, so that alone could match a call with somebody
    // else. The first participant must therefore be the person or the writer, and a room without
    // participants is left alone.
    const ours = rooms.filter(
      (room) => room.group_id === (message.groupId ?? '') && callers.includes(room.participants[0]?.link_id),
    );
    for (const { room_id } of ours) await request('DELETE', `/voip/rooms/${room_id}`);
  },

  block: (cue) => setBlocked(cue, true),
  // Person.react lets this one word through from somebody who is blocked; otherwise the block
  // could not be lifted from the chat.
  unblock: async (cue) => {
    await setBlocked(cue, false);
    await cue.say('I am listening again.');
  },
};

/**
 * Sends a text, waits, then sends its change. The change is made from the record that came back,
 * since it has to refer to that very message.
 */
async function thinkAgain({ say, person }: Cue, text: string, change: (sent: RelayJson) => drafts.Draft): Promise<void> {
  const sent = await say(text);
  await person.stage.pause(SECOND_THOUGHT);
  await say(change(sent));
}

/**
 * Looks in the phone's history for the person's own messages only, and gives undefined if there is
 * none of that type in the conversation.
 */
function ownNewest({ person, conversationId }: Cue, contentType: MessageContentType): RelayJson | undefined {
  return person.phone.history.newest(
    conversationId,
    (one) => one.fromLinkId === person.linkId && one.contentType === contentType,
  );
}

async function createGroup({ request, person }: Cue): Promise<RestGroup> {
  // The name follows from the number of groups known: with 5, 5 % 4 is 1, "Side project". Names
  // can therefore repeat, and only the id tells groups apart.
  const group_name = GROUP_NAMES[person.device.addressBook.knownGroups.length % GROUP_NAMES.length];
  const wish = { group_id: randomUUID(), group_admin: person.linkId, group_name, photo: '', group_category: GroupCategory.small };
  return (await request<Success<RestGroup>>('POST', '/v2/group/', wish)).success;
}

/**
 * Wraps a word that needs a group, and explains itself where the conversation is none. It is
 * called while WORDS is being built, so it must stay a hoisted function declaration: a const down
 * here would not be set yet.
 */
function inGroup(act: (cue: Cue, group: RestGroup) => Promise<unknown>): Word {
  return (cue) => {
    const group = cue.person.device.addressBook.knownGroup(cue.conversationId);
    return group ? act(cue, group) : cue.say('That works in a group. Write "group" and I make one.');
  };
}

/**
 * Takes the conversation id for the group id, which holds because its callers are wrapped in
 * inGroup.
 */
function changeRole({ request, conversationId, writer }: Cue, role: string): Promise<unknown> {
  return request('POST', '/v2/group/change-role', { group_id: conversationId, change_role: role, target_user_id: writer.linkId });
}

async function setBlocked({ request, person, writer }: Cue, blocked: boolean): Promise<void> {
  // This table is what the person goes by when a message arrives; the request below records the
  // same choice at the back end. Being first, it takes effect even if the request is refused.
  if (blocked) person.blocked.set(writer.linkId, true);
  else person.blocked.delete(writer.linkId);
  await request('POST', `/v2/userpref/user/${writer.linkId}`, { prefs: { blocked } });
}
