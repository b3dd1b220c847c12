/** The same in every back end. People are named by link id, which is also the user id of their phone. */
export const seeded = {
  /** For the person at the screen. */
  ana: 'a7a00000-0000-4000-8000-000000000001',
  /** Ana's contact, with a phone and a desktop. */
  ben: 'be700000-0000-4000-8000-000000000002',
  benDesktop: 'be7de500-0000-4000-8000-000000000003',
  /** Ana's contact, with a phone only. */
  cleo: 'c1e00000-0000-4000-8000-000000000004',
  /** No contact of Ana's; shares Weekend and All hands with her. */
  dov: 'd0f00000-0000-4000-8000-000000000005',
  /** Small; Ana (owner), Ben, Cleo. */
  design: 'de519700-0000-4000-8000-000000000011',
  /** Small, with counted receipts; Ben (owner), Ana (admin), Cleo, Dov. */
  weekend: '3eec0e7d-0000-4000-8000-000000000012',
  /** Large, with counted receipts; Cleo (owner) and 39 others. */
  allHands: 'a11a7d50-0000-4000-8000-000000000013',
  /** The team's group; Ana (owner), Ben. */
  launch: '1a07c400-0000-4000-8000-000000000014',
  /** Without Ana; Cleo (owner), Ben, Dov. */
  bookClub: 'b00cc10b-0000-4000-8000-000000000015',
  /** "Studio"; Ana (admin), Ben, Cleo (guest). */
  team: '7ea70000-0000-4000-8000-000000000021',
} as const;

/** The accounts that the sign-in page offers. */
export const MAIN_PEOPLE = [
  { linkId: seeded.ana, fullName: 'Ana Ruiz', phone: '12025550101', email: 'ana@example.org' },
  {
    linkId: seeded.ben,
    fullName: 'Ben Ode',
    phone: '12025550102',
    email: 'ben@example.org',
    announcement: 'Out on the water on Fridays',
  },
  { linkId: seeded.cleo, fullName: 'Cleo Marsh', phone: '12025550103', email: 'cleo@example.org' },
  { linkId: seeded.dov, fullName: 'Dov Lindqvist', phone: '12025550104', email: 'dov@example.org' },
];

/** Who has whom in the address book. */
export const ADDRESS_BOOKS: Record<string, string[]> = {
  [seeded.ana]: [seeded.ben, seeded.cleo],
  [seeded.ben]: [seeded.ana, seeded.cleo, seeded.dov],
  [seeded.cleo]: [seeded.ana, seeded.ben, seeded.dov],
  [seeded.dov]: [seeded.ben, seeded.cleo],
};
