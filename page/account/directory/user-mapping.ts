import { ContactType, getUserInformationFromUserObject, type RestUser, type User } from '@core/records';

/** What is known already when the back end's record of a registration arrives. */
export interface HeldRecords {
  registration?: User;
  /** The record under the link id, which carries what the phone's address book says. */
  person?: User;
  isOwnAccount: boolean;
}

/** The registration was made anew, so that neither its old keys nor the session built on them serve any longer. */
export function hasDeviceChanged(held: User | undefined, answer: RestUser): boolean {
  const differs = (key: 'device_id' | 'identity_public_key') => !!held?.[key] && !!answer[key] && held[key] !== answer[key];
  return differs('device_id') || differs('identity_public_key');
}

/** An answer that was not asked for a pre-key lacks it; the held one stays, as long as it is the same device's. */
export function userFromAnswer(answer: RestUser, held: HeldRecords, sharePreKey: boolean): User {
  const keys = sharePreKey || hasDeviceChanged(held.registration, answer) ? undefined : held.registration;
  const person = held.person ?? held.registration;
  return getUserInformationFromUserObject({
    id: answer.user_id,
    linkId: answer.link_id,
    fullName: person?.hasInContact && !held.isOwnAccount ? person.fullName : answer.full_name,
    serverName: answer.full_name,
    announcement: answer.announcement,
    phone: answer.phone,
    photo: answer.photo,
    email: answer.email,
    contactType: person?.contactType ?? ContactType.groupUser,
    hasInContact: person?.hasInContact,
    isSignedUp: 1,
    blocked: answer.preferences?.blocked,
    muted: answer.preferences?.muted,
    archived: answer.preferences?.archived,
    userVersion: answer.user_version,
    userRole: answer.user_role,
    device_id: answer.device_id || keys?.device_id,
    registration_id: answer.registration_id || keys?.registration_id,
    identity_public_key: answer.identity_public_key || keys?.identity_public_key,
    pre_key: answer.pre_key || keys?.pre_key,
    signed_prekey_id: answer.signed_prekey_id || keys?.signed_prekey_id,
    signed_prekey: answer.signed_prekey || keys?.signed_prekey,
    signed_prekey_signature: answer.signed_prekey_signature || keys?.signed_prekey_signature,
  });
}

/** What all registrations of a person show alike. */
export function profileOf({ fullName, serverName, announcement, photo }: User): Partial<User> {
  return { fullName, serverName, announcement, photo };
}
