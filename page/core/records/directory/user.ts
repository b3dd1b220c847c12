/**
 * One registration of a person. All of a person's registrations share the link id, which is the user id of the phone.
 * Records are never changed in place: a change makes a new one.
 */
export interface User extends SignalBundleFields {
  readonly id: string;
  readonly linkId: string;
  /** The name to show: the address book's, else `serverName`. */
  readonly fullName: string | null;
  readonly serverName: string | null;
  readonly phone: string | null;
  readonly photo: string | null;
  readonly email: string | null;
  readonly announcement: string | null;
  readonly contactType: ContactType | null;
  readonly hasInContact: 0 | 1;
  readonly isSignedUp: 0 | 1;
  readonly blocked: boolean | null;
  readonly muted: boolean | null;
  readonly archived: boolean | null;
  readonly userVersion: number | null;
  readonly userRole: string | null;
}

/** What it takes to start an encrypted session with a registration. Keys are base64. */
export interface SignalBundleFields {
  /** The Signal device id; not the computer's. */
  readonly device_id: number | null;
  readonly registration_id: number | null;
  readonly identity_public_key: string | null;
  readonly pre_key: string | null;
  readonly signed_prekey_id: number | null;
  readonly signed_prekey: string | null;
  readonly signed_prekey_signature: string | null;
}

export enum ContactType {
  contact = 'contact',
  groupUser = 'groupUser',
  phoneBook = 'phoneBook',
  group = 'group',
  recentContact = 'recentContact',
  oneToOne = 'oneToOne',
}

/** The role of a guest in a web meeting, who is no device. */
export const WEB_USER_ROLE = 'web_user';

export const NO_SIGNAL_BUNDLE: SignalBundleFields = {
  device_id: null,
  registration_id: null,
  identity_public_key: null,
  pre_key: null,
  signed_prekey_id: null,
  signed_prekey: null,
  signed_prekey_signature: null,
};

/** A whole record from some of its fields; whatever is empty, zero or false becomes null. */
export function getUserInformationFromUserObject(fields: Partial<User> & { id: string }): User {
  return {
    id: fields.id,
    linkId: fields.linkId || fields.id,
    fullName: fields.fullName || fields.serverName || null,
    serverName: fields.serverName || null,
    phone: fields.phone || null,
    photo: fields.photo || null,
    email: fields.email || null,
    announcement: fields.announcement || null,
    contactType: fields.contactType || null,
    hasInContact: fields.hasInContact || 0,
    isSignedUp: fields.isSignedUp || 0,
    blocked: fields.blocked || null,
    muted: fields.muted || null,
    archived: fields.archived || null,
    userVersion: fields.userVersion || null,
    userRole: fields.userRole || null,
    device_id: fields.device_id || null,
    registration_id: fields.registration_id || null,
    identity_public_key: fields.identity_public_key || null,
    pre_key: fields.pre_key || null,
    signed_prekey_id: fields.signed_prekey_id || null,
    signed_prekey: fields.signed_prekey || null,
    signed_prekey_signature: fields.signed_prekey_signature || null,
  };
}

/** The user with the changes; the very same record when they change nothing. */
export function updateUserInfo(user: User, changes: Partial<User>): User {
  const differing = Object.entries(changes).filter(([key, value]) => value !== undefined && value !== user[key as keyof User]);
  return differing.length > 0 ? { ...user, ...Object.fromEntries(differing) } : user;
}
