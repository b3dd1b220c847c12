/** Films of one kind: a row of elements, each of which begins with its type and its length. Some hold others. */
interface Container {
  begins: RegExp;
  /** The length is that of the whole element. */
  elementAt(head: DataView): { type: string; headLength: number; length: number };
  holders: readonly string[];
  notes: readonly string[];
  /** The beginning of an element that players pass over. */
  unused(length: number): number[];
}

/** No element's head is longer. */
const HEAD_BYTES = 24;

/** MP4, MOV and 3GP. */
const MP4: Container = {
  begins: /^.{4}(ftyp|moov|mdat|wide|free|skip)/s,
  elementAt(head) {
    let length = head.getUint32(0);
    // Only the film itself can be so large that its length stands behind its type.
    if (length === 1) length = Number(head.getBigUint64(8));
    // What is shorter than its own head is no element, nor is what follows.
    return { type: textAt(head, 4), headLength: 8, length: length < 8 ? Infinity : length };
  },
  holders: ['moov'],
  notes: ['udta', 'meta'],
  unused: (length) => [...bytesOf(length), ...lettersOf('free')],
};

const AVI: Container = {
  begins: /^RIFF.{4}AVI /s,
  elementAt(head) {
    const [type, length] = [textAt(head, 0), head.getUint32(4, true)];
    return { type: /RIFF|LIST/.test(type) ? textAt(head, 8) : type, headLength: 12, length: 8 + length + (length % 2) };
  },
  holders: ['AVI '],
  notes: ['INFO'],
  unused: (length) => [...lettersOf('JUNK'), ...bytesOf(length - 8).reverse()],
};

/** MKV and WebM. A type or a length takes as many bytes as its first one has zeros before its first 1, and one more. */
const MATROSKA: Container = {
  begins: /^.E\xdf\xa3/s,
  elementAt(head) {
    const widthAt = (at: number) => Math.clz32(head.getUint8(at)) - 23;
    const typeWidth = widthAt(0);
    const lengthWidth = widthAt(typeWidth);
    const length = BigInt.asUintN(7 * lengthWidth, head.getBigUint64(typeWidth) >> BigInt(64 - 8 * lengthWidth));
    const headLength = typeWidth + lengthWidth;
    return { type: textAt(head, 0, typeWidth), headLength, length: headLength + Number(length) };
  },
  holders: ['\x18S\x80g', '\x15I\xa9f'], // "Segment" and "Info"
  notes: ['\x12T\xc3g', '{\xa9'], // "Tags" and "Title"
  unused: (length) => (length < 9 ? [0xec, 0x80 + length - 2] : [0xec, 1, 0, 0, 0, ...bytesOf(length - 9)]),
};

/**
 * The same film without what it tells beside: where it was taken, with what, by whom. All else stays as it is and at its place,
 * since films name places within themselves. So does the whole film when it is of another kind.
 */
export async function filmWithoutNotes(film: File): Promise<File> {
  let head = await headAt(film, 0);
  const container = [MP4, AVI, MATROSKA].find(({ begins }) => begins.test(textAt(head, 0, HEAD_BYTES)));
  if (!container) return film;
  const parts: BlobPart[] = [];
  let [at, copied] = [0, 0];
  // Zeros are beyond the end, or begin an element that reaches up to it.
  while (head.getUint32(0)) {
    const { type, headLength, length } = container.elementAt(head);
    if (container.notes.includes(type)) {
      const filler = new Uint8Array(Math.min(length, film.size - at));
      filler.set(container.unused(filler.length));
      parts.push(film.slice(copied, at), filler);
      copied = at + filler.length;
    }
    at += container.holders.includes(type) ? headLength : length;
    head = await headAt(film, at);
  }
  return new File([...parts, film.slice(copied)], film.name, { type: film.type });
}

async function headAt(film: Blob, at: number): Promise<DataView> {
  const head = new Uint8Array(HEAD_BYTES);
  head.set(new Uint8Array(await film.slice(at, at + HEAD_BYTES).arrayBuffer()));
  return new DataView(head.buffer);
}

function textAt(head: DataView, at: number, length = 4): string {
  return String.fromCharCode(...new Uint8Array(head.buffer, at, length));
}

function lettersOf(text: string): number[] {
  return [...new TextEncoder().encode(text)];
}

/** The highest first. */
function bytesOf(value: number): number[] {
  return [24, 16, 8, 0].map((shift) => value >>> shift);
}
