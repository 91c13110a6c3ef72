/** Reads and writes the files of LevelDB, in which a browser keeps the storage of its pages. */

const BLOCK = 32 * 1024;
const HEADER = 7;
const [WHOLE, FIRST, MIDDLE, LAST] = [1, 2, 3, 4];

const castagnoli = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte;
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0x82f63b78 : value >>> 1;
  return value;
});

/** As it stands in the files: turned, so that the sum of a text with its own sum in it stays a sum. */
function sumOf(...parts: readonly Uint8Array[]): number {
  let sum = 0xffffffff;
  for (const part of parts) for (const byte of part) sum = castagnoli[(sum ^ byte) & 255]! ^ (sum >>> 8);
  sum = ~sum >>> 0;
  return (((sum >>> 15) | (sum << 17)) + 0xa282ead8) >>> 0;
}

/** Goes through what was written by `number` and `text`. */
export class Cursor {
  readonly bytes: Buffer;
  at: number;

  constructor(bytes: Buffer, at = 0) {
    this.bytes = bytes;
    this.at = at;
  }

  get isAtEnd(): boolean {
    return this.at >= this.bytes.length;
  }

  number(): number {
    let value = 0;
    for (let factor = 1; ; factor *= 128) {
      const byte = this.bytes.readUInt8(this.at++);
      value += (byte & 127) * factor;
      if (byte < 128) return value;
    }
  }

  take(length: number): Buffer {
    if (this.at + length > this.bytes.length) throw new Error("the database is damaged");
    return this.bytes.subarray(this.at, (this.at += length));
  }

  text(): Buffer {
    return this.take(this.number());
  }
}

export function number(value: number): Buffer {
  const bytes: number[] = [];
  for (; value > 127; value = Math.floor(value / 128)) bytes.push((value % 128) + 128);
  return Buffer.from([...bytes, value]);
}

export const text = (bytes: Uint8Array): Buffer => Buffer.concat([number(bytes.length), bytes]);

/** The records of a log. What a lost power has cut off at its end was never there. */
export function* recordsIn(log: Buffer): Generator<Buffer> {
  let parts: Buffer[] = [];
  for (let at = 0; at + HEADER <= log.length;) {
    const left = BLOCK - (at % BLOCK);
    const [length, kind] = [log.readUInt16LE(at + 4), log[at + 6]!];
    if (left < HEADER || (kind === 0 && length === 0)) {
      at += left;
      continue;
    }
    const end = at + HEADER + length;
    if (end > log.length) return;
    const part = log.subarray(at + HEADER, end);
    if (log.readUInt32LE(at) !== sumOf(log.subarray(at + 6, end))) throw new Error("the database's log is damaged");
    if (kind === WHOLE || kind === FIRST) parts = [];
    parts.push(part);
    if (kind === WHOLE || kind === LAST) yield Buffer.concat(parts);
    at = end;
  }
}

export function logOf(records: Iterable<Buffer>): Buffer {
  const written: Buffer[] = [];
  let size = 0;
  const write = (bytes: Buffer) => {
    written.push(bytes);
    size += bytes.length;
  };
  for (const record of records) {
    let at = 0;
    do {
      let room = BLOCK - (size % BLOCK);
      if (room < HEADER) {
        write(Buffer.alloc(room));
        room = BLOCK;
      }
      const part = record.subarray(at, at + room - HEADER);
      const [isFirst, isLast] = [at === 0, at + part.length === record.length];
      const kind = isFirst ? (isLast ? WHOLE : FIRST) : isLast ? LAST : MIDDLE;
      const header = Buffer.alloc(HEADER);
      header.writeUInt32LE(sumOf(Buffer.from([kind]), part));
      header.writeUInt16LE(part.length, 4);
      header[6] = kind;
      write(header);
      write(part);
      at += part.length;
    } while (at < record.length);
  }
  return Buffer.concat(written);
}

/** What Snappy has made small. */
function unpacked(packed: Buffer): Buffer {
  const from = new Cursor(packed);
  const whole = Buffer.alloc(from.number());
  let at = 0;
  while (!from.isAtEnd) {
    const tag = from.take(1)[0]!;
    const size = tag >> 2;
    if ((tag & 3) === 0) {
      const length = size < 60 ? size : from.take(size - 59).readUIntLE(0, size - 59);
      at += from.take(length + 1).copy(whole, at);
      continue;
    }
    const isNear = (tag & 3) === 1;
    const bytes = isNear ? 1 : (tag & 3) === 2 ? 2 : 4;
    const back = from.take(bytes).readUIntLE(0, bytes) + (isNear ? (tag >> 5) * 256 : 0);
    if (back === 0 || back > at) throw new Error("the database is damaged");
    // What is copied may reach into what comes of it.
    for (let left = isNear ? (size & 7) + 4 : size + 1; left > 0; left--, at++) whole[at] = whole[at - back]!;
  }
  if (at !== whole.length) throw new Error("the database is damaged");
  return whole;
}

type Entry = [key: Buffer, value: Buffer];

function* entriesOfBlock(table: Buffer, handle: Cursor): Generator<Entry> {
  const [start, length] = [handle.number(), handle.number()];
  const packed = new Cursor(table, start).take(length + 1);
  if (table.readUInt32LE(start + length + 1) !== sumOf(packed)) throw new Error("the database is damaged");
  const [bytes, kind] = [packed.subarray(0, -1), packed.at(-1)];
  if (kind !== 0 && kind !== 1) throw new Error("the database is packed in an unknown way");
  const block = kind === 1 ? unpacked(bytes) : bytes;
  const restarts = block.readUInt32LE(block.length - 4);
  const cursor = new Cursor(block.subarray(0, block.length - 4 - restarts * 4));
  let key = Buffer.alloc(0);
  while (!cursor.isAtEnd) {
    const [shared, own, size] = [cursor.number(), cursor.number(), cursor.number()];
    key = Buffer.concat([key.subarray(0, shared), cursor.take(own)]);
    yield [key, cursor.take(size)];
  }
}

const FOOTER = 48;
const SIGN = Buffer.from("57fb808b247547db", "hex");

/** All that a table holds, each key with its eight bytes of version and kind. */
export function* entriesIn(table: Buffer): Generator<Entry> {
  if (!table.subarray(-8).equals(SIGN)) throw new Error("the database is damaged");
  const footer = new Cursor(table.subarray(-FOOTER));
  // The first two lead to what only speeds up a search.
  footer.number();
  footer.number();
  for (const [, handle] of entriesOfBlock(table, footer)) yield* entriesOfBlock(table, new Cursor(handle));
}
