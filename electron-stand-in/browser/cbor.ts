/** The binary form of the DevTools messages: CBOR in which every list and map stands in an envelope that tells its length. */

const ENVELOPE = [0xd8, 0x18, 0x5a];
/**
 * Seven bytes: three that mark the envelope, then the length of its content as a 32-bit big-endian
 * number.
 */
const HEADER_BYTES = ENVELOPE.length + 4;
const [LIST, MAP, END] = [0x9f, 0xbf, 0xff];
const [FALSE, TRUE, NULL, DOUBLE] = [0xf4, 0xf5, 0xf6, 0xfb];
const PLAIN_BYTES = 0xd6;

/** How long the message is with which the data begins, as far as that has arrived. */
export function messageBytes(data: Buffer): number {
  // Until those seven bytes have arrived it asks for just them, so the answer can grow when more
  // data comes. A header that tells 20 gives 27.
  return HEADER_BYTES + (data.length < HEADER_BYTES ? 0 : data.readUInt32BE(ENVELOPE.length));
}

/** A binary field. The protocol's types know only its text form, base64. */
export const bytes = (data: ArrayBuffer): string => Buffer.from(data) as unknown as string;

/**
 * The order of the checks matters: bytes and lists are objects too, and would otherwise be written
 * as maps of their indexes.
 */
export function encode(value: unknown): Buffer {
  if (value === null) return Buffer.of(NULL);
  if (typeof value === 'boolean') return Buffer.of(value ? TRUE : FALSE);
  if (typeof value === 'number') return encodeNumber(value);
  // The head counts bytes, not characters: "é" has length 1 but is announced as 2.
  if (typeof value === 'string') return Buffer.concat([head(3, Buffer.byteLength(value)), Buffer.from(value)]);
  if (value instanceof Uint8Array) return Buffer.concat([Buffer.of(PLAIN_BYTES), head(2, value.length), value]);
  if (Array.isArray(value)) return envelope([Buffer.of(LIST), ...value.map(encode), Buffer.of(END)]);
  const fields = Object.entries(value as object).filter(([, field]) => field !== undefined);
  // Flattening goes one level deep, so [['a', [1, 2]]] becomes 'a', [1, 2]: keys and values
  // alternate, and a list as a value stays whole.
  return envelope([Buffer.of(MAP), ...fields.flat().map(encode), Buffer.of(END)]);
}

function envelope(parts: Buffer[]): Buffer {
  // The zeros hold the place of the length, which leaves out the header itself. For { a: 1 } the
  // content is bf 61 61 01 ff, so 5 is written and the whole takes 12 bytes.
  const header = Buffer.from([...ENVELOPE, 0, 0, 0, 0]);
  header.writeUInt32BE(
    parts.reduce((sum, { length }) => sum + length, 0),
    ENVELOPE.length,
  );
  return Buffer.concat([header, ...parts]);
}

function encodeNumber(value: number): Buffer {
  // CBOR keeps a negative n as -1 - n, so -1 is written as 0 under type 1. Fractions and integers
  // from 2 ** 31 on go as doubles.
  if (Number.isInteger(value) && Math.abs(value) < 2 ** 31) return value < 0 ? head(1, -1 - value) : head(0, value);
  const bytes = Buffer.alloc(9, DOUBLE);
  bytes.writeDoubleBE(value, 1);
  return bytes;
}

function head(type: number, size: number): Buffer {
  // The upper three bits hold the type, the lower five a size below 24, or 26 to announce four
  // more bytes. A text of 5 bytes starts with 65, one of 300 with 7a 00 00 01 2c.
  if (size < 24) return Buffer.of((type << 5) | size);
  const bytes = Buffer.alloc(5, (type << 5) | 26);
  bytes.writeUInt32BE(size, 1);
  return bytes;
}

/**
 * All the helpers move the one place forward as they read, so the order of their calls is the
 * order of the data.
 */
export function decode(data: Buffer): unknown {
  let place = 0;

  function take(length: number): Buffer {
    place += length;
    return data.subarray(place - length, place);
  }

  /** The number in a head: in its first byte, or in as many after it as that tells. */
  function size(first: number): number {
    const short = first & 31;
    if (short < 24) return short;
    // 24, 25, 26 and 27 announce 1, 2, 4 and 8 bytes. Eight are too many for readUIntBE, hence the
    // way through a BigInt.
    const digits = take(2 ** (short - 24));
    return digits.length === 8 ? Number(digits.readBigUInt64BE()) : digits.readUIntBE(0, digits.length);
  }

  function* untilEnd(): Generator<unknown> {
    while (data[place] !== END) yield value();
    place++;
  }

  function value(): unknown {
    const first = data[place++];
    switch (first) {
      case ENVELOPE[0]:
        // The length is skipped, since a list or map is read up to its end mark.
        place += HEADER_BYTES - 1;
        return value();
      case PLAIN_BYTES:
        return take(size(data[place++])).toString('base64');
      case LIST:
        return [...untilEnd()];
      case MAP: {
        const map: Record<string, unknown> = {};
        // The generator must be drawn from one key at a time: collected in advance, it would take
        // the values for keys.
        for (const key of untilEnd()) map[key as string] = value();
        return map;
      }
      case DOUBLE:
        return take(8).readDoubleBE();
      case NULL:
        return null;
      case TRUE:
      case FALSE:
        return first === TRUE;
    }
    switch (first >> 5) {
      case 0:
        return size(first);
      case 1:
        return -1 - size(first);
      case 2:
        // Bytes without the tag are text in UTF-16, which the protocol uses beside UTF-8.
        return take(size(first)).toString('utf16le');
      case 3:
        return take(size(first)).toString();
    }
    throw new Error(`A DevTools message holds an unknown value: ${first}`);
  }

  return value();
}
