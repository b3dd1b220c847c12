/** Name and first telephone number of a vCard; a part that it lacks is left out. */
export function contactInfoParser(card: string): { name?: string; phone?: string } {
  return {
    name: /^FN(?:;[^:\r\n]*)?:(.*)$/im.exec(card)?.[1].trim(),
    phone: /^(?:\w+\.)?TEL(?:;[^:\r\n]*)?:(.*)$/im.exec(card)?.[1].trim(),
  };
}
