import { EDIT_HEADER, MessageContentType, MessageLayout, QuoteType, type RelayJson } from '@core/records';
import { attachment, type AttachmentKind, webLink } from '../device/attachments';
import { callLine, dayAfter, type Draft, forwardOf, inThreadOf, mention, note, quoting, reactionTo } from '../device/drafts';
import type { Stage } from '../device/stage';
import type { Cast } from '../people/cast';
import { articleAt } from '../people/words';
import type { Services } from '../services';
import { ANA_AND_BEN } from './ana-and-ben';
import { Chronicle } from './chronicle';
import { DAY, GROUP_AGE } from './directory';
import { ADDRESS_BOOKS, MAIN_PEOPLE, seeded } from './ids';

type Files = Record<AttachmentKind | 'link', Draft>;
/** Writes the next line of a sitting. */
type Say = (linkId: string, draft: Draft | string) => RelayJson;
/** Begins a sitting in a group, or between Ana and a person, at that hour of a past day. */
type Sitting = (conversationId: string, daysAgo: number, hour: number) => Say;

const { ana, ben, cleo, dov } = seeded;
const ANA = MAIN_PEOPLE[0];
const BETWEEN_LINES = 70_000;
/**
 * Stands in all four phones as a contact that is not signed up; no account is created for this
 * person.
 */
const WITHOUT_ACCOUNT = { id: 'ed1e0000-0000-4000-8000-000000000006', fullName: 'Edie Ruiz', phone: '12025550199' };
const KINDS: AttachmentKind[] = ['picture', 'video', 'gif', 'voice', 'audio', 'file', 'contact'];

/** Fills the phones of the main people: address books, and conversations in which every kind of message occurs. */
export async function seedConversations(services: Services, stage: Stage, cast: Cast): Promise<void> {
  // Promise.all keeps the order of MAIN_PEOPLE, so phones[0] below is Ana's.
  const phones = await Promise.all(MAIN_PEOPLE.map(async ({ linkId }) => (await cast.person(linkId)).phone));
  for (const { contacts, device } of phones) {
    // The lookup goes by the phone's owner, so each main person needs an entry in ADDRESS_BOOKS,
    // and each id in it an account.
    for (const { linkId: id, fullName, phone } of ADDRESS_BOOKS[device.author.linkId].map((one) => services.accounts.get(one))) {
      contacts.set(id, { id, fullName, phone, hasInContact: 1, isSignedUp: 1 });
    }
    contacts.set(WITHOUT_ACCOUNT.id, { ...WITHOUT_ACCOUNT, hasInContact: 1, isSignedUp: 0 });
  }

  const { rest } = phones[0].device;
  // The uploads start together; the pairs of kind and draft become the fields of `files` below.
  const uploads = KINDS.map(async (kind) => [kind, await attachment(rest, ben, kind)] as const);
  const link = await webLink(rest, ben, articleAt(services.origin));
  // The cast silences the compiler: a kind left out of KINDS would be undefined here, and
  // spreading it into a line would quietly leave a plain text.
  const files = { ...Object.fromEntries(await Promise.all(uploads)), link } as Files;

  const chronicle = new Chronicle(services, stage);
  const sitting: Sitting = (conversationId, daysAgo, hour) => {
    // The hour is that of the machine's own time zone. The step is added before a time is used, so
    // a sitting at 10 has its first line at 10:05:10 and its second at 10:06:20.
    let time = new Date(Date.now() - daysAgo * DAY).setHours(hour, 4, 0, 0);
    // The chronicle wants the conversation named as the writer sees it. In the sitting with Ben,
    // Ana's lines therefore go to Ben, and Ben's own go to Ana.
    return (linkId, draft) =>
      chronicle.write(linkId, linkId === conversationId ? ana : conversationId, (time += BETWEEN_LINES), draft);
  };
  // Ben is a member of all the seeded groups, so his list covers them. A new group without him
  // would get no creation lines.
  for (const group of services.groups.of(ben)) chronicle.noteCreation(group, Date.now() - GROUP_AGE);
  writeAnaAndBen(sitting, files);
  writeOtherPeople(sitting, files);
  // The member list of All hands begins with the main people, in whatever order; cutting off as
  // many leaves the 36 others.
  writeGroups(sitting, files, services.groups.get(seeded.allHands).members.slice(MAIN_PEOPLE.length));
  await chronicle.commit(phones);
}

/** 130 messages in all. */
function writeAnaAndBen(sitting: Sitting, files: Files): void {
  for (const [daysAgo, lines] of ANA_AND_BEN) {
    const say = sitting(ben, daysAgo, daysAgo === 1 ? 17 : 10);
    // The split also swallows the indentation after each line break. "B Morning!" then gives Ben
    // as the writer and "Morning!" as the text, from the third character on. Any initial other
    // than A counts as Ben's.
    for (const line of lines.split(/\n */)) say(line.startsWith('A') ? ana : ben, line.slice(2));
  }

  // Sittings may be written in any order, since the commit sorts by time: this one, 13 days back,
  // lands between the talks of 14 and 12 days ago.
  let say = sitting(ben, 13, 19);
  // `msg` follows the spread so that it wins over a text the draft may bring along. The spread
  // makes a new object, and the shared draft stays as it was.
  const picture = say(ben, { ...files.picture, msg: 'This is what you are missing' });
  say(ana, reactionTo(picture, '😍'));
  say(ana, 'All right, I am convinced.');
  say(ben, files.link);
  say(ben, 'Everything you need to know is in there.');

  say = sitting(ben, 6, 14);
  // The record is kept because the thread and the reaction below refer to it.
  const plan = say(ana, { ...files.file, msg: 'The plan for the launch, on one page' });
  say(ben, { ...inThreadOf(plan), msg: 'Is Wednesday not a little late for the review?' });
  say(ana, { ...inThreadOf(plan), msg: 'It leaves us two days. Last time one was enough.' });
  say(ben, { ...inThreadOf(plan), msg: 'True. Then it is fine with me.' });
  say(ben, reactionTo(plan, '👍'));
  const list = '- Shorter welcome\n- A line under the spinner\n- A tooltip for the ticks';
  say(ben, note({ title: 'What we changed', details: list, labels: ['launch'] }, ANA));
  // Without `as const` the type and the priority would widen to plain strings.
  const duty = { noteType: 'Task', priority: 'MEDIUM', assignedTo: ana, allDay: dayAfter(3) } as const;
  say(ben, note({ title: 'Write the release notes', details: 'Half a page at most.', labels: ['launch'], ...duty }, ANA));
  say(ana, 'I will do them on Thursday.');

  say = sitting(ben, 2, 15);
  const question = say(ana, 'Which name do you prefer for the setting: **Quiet hours** or **Do not disturb**?');
  say(ben, { ...inThreadOf(question), msg: 'Quiet hours. It says that they end.' });
  say(ana, { ...inThreadOf(question), msg: 'That was my feeling too.' });
  // Given its edit marks from the start; no earlier wording is written before it.
  say(ben, {
    msg: 'The review is at half past three, in the large room.',
    quoteJson: { quoteType: QuoteType.edited },
    ...EDIT_HEADER,
  });
  const command = say(ben, 'To try it yourself:\n\n```\nnpm start\n```');
  say(ana, quoting(command, 'That is all? Lovely.'));
  say(ben, reactionTo(question, '🤔'));
  say(ben, 'That is all.');
  say(ana, 'It runs. I am going through the screens now.');
  say(ben, 'Take your time.');
  say(ana, 'More tomorrow!');
  say(ben, 'Good night 🌙');
  say(ana, 'Good night!');
  say(ben, callLine());
}

function writeOtherPeople(sitting: Sitting, files: Files): void {
  let say = sitting(cleo, 4, 12);
  say(cleo, 'I have a tune for the notification. Tell me honestly.');
  say(cleo, files.audio);
  say(ana, 'Honestly: I like it. Could it be half as long?');
  say(cleo, files.voice);
  say(ana, 'Perfect, thank you!');

  // Here the writer and the conversation are both Ana, so these are notes to herself and reach her
  // phone alone.
  say = sitting(ana, 8, 21);
  say(ana, 'To buy:\n\n- Socks\n- Sun cream\n- A birthday card for Edie');
  say(ana, 'Ask Ben about the tooltip.');
}

/**
 * The crowd must have at least three people, because the lines in All hands name the first three
 * directly.
 */
function writeGroups(sitting: Sitting, files: Files, crowd: string[]): void {
  let say = sitting(seeded.design, 1, 11);
  const icons = say(cleo, 'The new icons are ready. All forty of them, in two weights.');
  say(ana, reactionTo(icons, '🎉'));
  say(ben, reactionTo(icons, '🎉'));
  say(ben, { ...inThreadOf(icons), msg: 'Do the thin ones hold up on small screens?' });
  say(cleo, { ...inThreadOf(icons), msg: 'Down to sixteen pixels. Below that we take the bold ones.' });
  // `layout` comes last, so that it replaces any layout the file's draft may carry.
  say(cleo, { ...inThreadOf(icons), ...files.file, layout: MessageLayout.note });
  say(ben, mention(`@[${ana}] do you want to go through them before they go in?`, ANA));
  const verdict = say(ana, 'I have just done it. They are the best we have had.');
  say(cleo, 'Then in they go.');

  say = sitting(seeded.launch, 2, 9);
  say(ana, 'The order for Friday:\n\n1. Last build at nine\n2. Release notes\n3. Cake');
  say(ben, forwardOf(verdict));
  say(ben, 'I will see to the cake.');

  say = sitting(seeded.weekend, 3, 18);
  say(ben, 'Saturday at the lake: who is in?');
  say(cleo, 'Me!');
  say(dov, 'Me too. I will bring the barbecue.');
  say(ben, { ...files.video, msg: 'Last time, just before sunset' });
  say(cleo, files.gif);
  say(ben, files.contact);
  say(dov, { contentType: MessageContentType.location, msg: 'North jetty, Harbour Road' });
  // A bare string is not assignable to the enum, hence the cast; the draft carries "Poll" just as
  // it stands.
  say(dov, { contentType: 'Poll' as MessageContentType, msg: 'Fish or vegetables?' });
  say(ana, 'I am in. When do we meet?');
  say(ben, 'Ten o’clock at the jetty.');

  say = sitting(seeded.allHands, 5, 9);
  const news = say(cleo, 'Good morning, everybody. The new version goes out next Friday.');
  // Five separate reactions to one record, each by another member and 70 seconds after the one
  // before.
  for (const linkId of crowd.slice(0, 5)) say(linkId, reactionTo(news, '👏'));
  say(crowd[0], 'Great news. Support is ready.');
  say(crowd[1], 'Will there be a short tour for those of us in sales?');
  say(ana, 'Yes, on Thursday at two. It takes twenty minutes.');
  say(crowd[2], 'Thank you all for the hard work!');

  // Ana is not in this group, so her phone gets none of these lines; those of Cleo, Ben and Dov
  // do.
  say = sitting(seeded.bookClub, 6, 20);
  say(cleo, 'Has everybody finished the book?');
  say(dov, 'Twice.');
}
