/*
 * Creates the accounts, address books, team and groups to start with; the team and the groups are
 * dated 30 days back. The order matters: accounts come first because the rest names them by id,
 * and the team comes before the group that belongs to it. The generator of further people is also
 * used for filling in bulk later, and goes on from the number of accounts there are.
 */
import { randomUUID } from 'node:crypto';
import { GroupCategory } from '@core/records';
import type { Account, Accounts } from '../directory/accounts';
import { sample } from '../project';
import type { Services } from '../services';
import { ADDRESS_BOOKS, MAIN_PEOPLE, seeded } from './ids';

export const DAY = 24 * 60 * 60 * 1000;
export const GROUP_AGE = 30 * DAY;

/**
 * Counts the main people too: 4 of them and 36 others.
 */
const ALL_HANDS_SIZE = 40;
/**
 * 19 first and 17 last names. The two counts share no divisor, so stepping through both lists at
 * once gives 323 different pairs before one returns. Keep it so when adding names.
 */
const FIRST_NAMES = 'Elif Farid Greta Hugo Ines Jonas Kemi Luca Mira Noor Oskar Priya Quinn Rosa Sami Tova Umar Vera Wim'.split(
  ' ',
);
const LAST_NAMES =
  'Abara Brandt Costa Dahl Eze Fontaine Gupta Haddad Ito Jansen Kovac Larsen Moreau Novak Okafor Petrov Rossi'.split(' ');

/** The accounts, contacts, groups and the team with which every back end begins. */
export function seedDirectory({ accounts, groups, teams, storage }: Services): void {
  const { ana, ben, cleo, dov } = seeded;
  for (const profile of MAIN_PEOPLE) accounts.create(profile);
  for (const [linkId, contacts] of Object.entries(ADDRESS_BOOKS))
    contacts.forEach((contact) => accounts.addContact(linkId, contact));
  const crowd = createCrowd(accounts, ALL_HANDS_SIZE - MAIN_PEOPLE.length).map(({ linkId }) => linkId);

  const createdAt = Date.now() - GROUP_AGE;
  // Spread first into each group, so that a later field wins: All hands replaces the category with
  // large.
  const small = { category: GroupCategory.small, createdAt, editedAt: createdAt };
  teams.insert(ana, 'Studio', { id: seeded.team, createdAt, roles: { [ana]: 'admin', [ben]: 'member', [cleo]: 'guest' } });
  groups.create({
    ...small,
    id: seeded.design,
    name: 'Design',
    description: 'Screens, words and everything between',
    owner: ana,
    members: [ana, ben, cleo],
  });
  groups.create({
    ...small,
    id: seeded.launch,
    name: 'Launch',
    owner: ana,
    members: [ana, ben],
    teamId: seeded.team,
    worldId: 'launch-hall',
  });
  groups.create({
    ...small,
    id: seeded.bookClub,
    name: 'Book club',
    description: 'One book a month',
    owner: cleo,
    members: [cleo, ben, dov],
  });
  groups.create({
    ...small,
    id: seeded.weekend,
    name: 'Weekend',
    photo: storage.addPicture(sample('lake-small.jpg')),
    owner: ben,
    admins: [ana],
    members: [ben, ana, cleo, dov],
    ackEnabled: false,
  });
  groups.create({
    ...small,
    id: seeded.allHands,
    name: 'All hands',
    category: GroupCategory.large,
    description: 'News for the whole company',
    owner: cleo,
    members: [cleo, ana, ben, dov, ...crowd],
    ackEnabled: false,
  });
}

/** That many further people, with names that differ. */
export function createCrowd(accounts: Accounts, count: number): Account[] {
  // Read once, before the loop, because each creation makes the list longer. After the four main
  // accounts the numbers start at 4, which gives "Ines Eze".
  const first = accounts.all().length;
  return Array.from({ length: count }, (_, index) => {
    const number = first + index;
    // Number 323 is the first of the second round: its pair is "Elif Abara" again, so the name
    // becomes "Elif Abara 2".
    const round = Math.floor(number / (FIRST_NAMES.length * LAST_NAMES.length));
    const name = `${FIRST_NAMES[number % FIRST_NAMES.length]} ${LAST_NAMES[number % LAST_NAMES.length]}`;
    return accounts.create({
      linkId: randomUUID(),
      fullName: round ? `${name} ${round + 1}` : name,
      phone: String(1_303_555_0000 + number),
    });
  });
}
