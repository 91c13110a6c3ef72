/** What a camera writes into a picture. */
export type CameraNotes = {
  /** Seconds since 1970; 0 when nobody knows. */
  takenAt: number;
  isMirrored: boolean;
  place?: { lat: number; lon: number } | undefined;
};

/** Every picture's notes are this long, so that its size is known before it is drawn. */
export const NOTES_LENGTH = 300;

type Value = { type: 2 | 3 | 4 | 5; count: number; bytes: Buffer };
type Field = [tag: number, value: Value];

const words = (text: string): Value => ({ type: 2, count: text.length + 1, bytes: Buffer.from(`${text}\0`, "latin1") });
const numbers = (type: 3 | 4 | 5, ...values: number[]): Value => {
  const bytes = Buffer.alloc(values.length * (type === 3 ? 2 : 4));
  for (const [at, value] of values.entries())
    if (type === 3) bytes.writeUInt16LE(value, at * 2);
    else bytes.writeUInt32LE(value, at * 4);
  return { type, count: type === 5 ? values.length / 2 : values.length, bytes };
};

const degrees = (value: number) => {
  const seconds = Math.round(Math.abs(value) * 360_000);
  return numbers(5, Math.floor(seconds / 360_000), 1, Math.floor(seconds / 6000) % 60, 1, seconds % 6000, 100);
};

/** One directory of fields, at its place in the notes. Long values stand behind it. */
function directory(fields: Field[], start: number): Buffer {
  const table = Buffer.alloc(6 + fields.length * 12);
  table.writeUInt16LE(fields.length, 0);
  const behind: Buffer[] = [];
  let free = start + table.length;
  for (const [at, [tag, { type, count, bytes }]] of fields.entries()) {
    const row = 2 + at * 12;
    table.writeUInt16LE(tag, row);
    table.writeUInt16LE(type, row + 2);
    table.writeUInt32LE(count, row + 4);
    if (bytes.length <= 4) {
      bytes.copy(table, row + 8);
    } else {
      table.writeUInt32LE(free, row + 8);
      behind.push(bytes);
      free += bytes.length;
    }
  }
  return Buffer.concat([table, ...behind]);
}

/** The segment of a JPEG file that holds the notes. */
export function cameraSegment({ takenAt, isMirrored, place }: CameraNotes): Buffer {
  const time = takenAt
    ? new Date(takenAt * 1000).toISOString().slice(0, 19).replace("T", " ").replaceAll("-", ":")
    : "";
  const pointers = (camera: number, position: number): Field[] => [
    [0x0112, numbers(3, isMirrored ? 2 : 1)],
    [0x8769, numbers(4, camera)],
    ...(place ? ([[0x8825, numbers(4, position)]] satisfies Field[]) : []),
  ];
  const first = 8 + directory(pointers(0, 0), 8).length;
  const camera = directory(
    time
      ? [
          [0x9003, words(time)],
          [0x9011, words("+00:00")],
        ]
      : [],
    first,
  );
  const position =
    place &&
    directory(
      [
        [1, words(place.lat < 0 ? "S" : "N")],
        [2, degrees(place.lat)],
        [3, words(place.lon < 0 ? "W" : "E")],
        [4, degrees(place.lon)],
      ],
      first + camera.length,
    );
  const segment = Buffer.alloc(NOTES_LENGTH);
  segment.writeUInt16BE(0xffe1, 0);
  segment.writeUInt16BE(NOTES_LENGTH - 2, 2);
  const head = Buffer.from("Exif\0\0II*\0\b\0\0\0", "latin1");
  Buffer.concat([head, directory(pointers(first, first + camera.length), 8), camera, position ?? Buffer.alloc(0)]).copy(
    segment,
    4,
  );
  return segment;
}
