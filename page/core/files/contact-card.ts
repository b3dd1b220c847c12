/** A card comes from a peer and may be of any size: only so much of a line is looked at. */
const property = (name: string) => new RegExp(String.raw`^(?:\w{1,32}\.)?${name}(?:;[^:\r\n]{0,256})?:(.{0,256})`, 'im');
const [NAME, PHONE] = [property('FN'), property('TEL')];

/** Name and first telephone number of a vCard; a part that it lacks is left out. */
export function contactInfoParser(card: string): { name?: string; phone?: string } {
  return { name: NAME.exec(card)?.[1].trim(), phone: PHONE.exec(card)?.[1].trim() };
}
