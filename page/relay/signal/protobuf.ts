import { concatBytes } from '@noble/hashes/utils.js';
import { ProtocolError } from './protocol-error';

/** A field's number and its value: an unsigned 32-bit integer or bytes. Without a value the field is left out. */
export type Field = readonly [number, number | Uint8Array | undefined];

export interface Fields {
  readonly integers: Map<number, number>;
  readonly bytes: Map<number, Uint8Array>;
}

const WireType = { varint: 0, fixed64: 1, bytes: 2, fixed32: 5 } as const;
const MAX_VARINT_LENGTH = 5;
const MAX_INTEGER = 0xffff_ffff;

/** Writes the fields in the order given, zeros included. */
export function writeFields(fields: readonly Field[]): Uint8Array {
  return concatBytes(
    ...fields.flatMap(([number, value]) => {
      if (value === undefined) return [];
      if (typeof value === 'number') return [varint((number << 3) | WireType.varint), varint(value)];
      return [varint((number << 3) | WireType.bytes), varint(value.length), value];
    }),
  );
}

/** Refuses a message that is cut short or holds an integer beyond 32 bits. */
export function readFields(message: Uint8Array): Fields {
  const fields: Fields = { integers: new Map(), bytes: new Map() };
  const reader = new Reader(message);
  while (!reader.isAtEnd) {
    const tag = reader.varint();
    switch (tag & 0b111) {
      case WireType.varint:
        fields.integers.set(tag >>> 3, reader.varint());
        break;
      case WireType.bytes:
        fields.bytes.set(tag >>> 3, reader.take(reader.varint()));
        break;
      case WireType.fixed64:
        reader.take(8);
        break;
      case WireType.fixed32:
        reader.take(4);
        break;
      default:
        throw new ProtocolError('malformed');
    }
  }
  return fields;
}

function varint(value: number): Uint8Array {
  const bytes: number[] = [];
  let rest = value;
  for (; rest > 0x7f; rest >>>= 7) bytes.push((rest & 0x7f) | 0x80);
  return Uint8Array.of(...bytes, rest);
}

class Reader {
  private position = 0;

  constructor(private readonly message: Uint8Array) {}

  get isAtEnd(): boolean {
    return this.position === this.message.length;
  }

  take(length: number): Uint8Array {
    const start = this.position;
    if (length > this.message.length - start) throw new ProtocolError('malformed');
    this.position += length;
    return this.message.subarray(start, this.position);
  }

  varint(): number {
    let value = 0;
    for (let index = 0; index < MAX_VARINT_LENGTH; index++) {
      const [byte] = this.take(1);
      value += (byte & 0x7f) * 2 ** (7 * index);
      if (value > MAX_INTEGER) break;
      if (byte <= 0x7f) return value;
    }
    throw new ProtocolError('malformed');
  }
}
