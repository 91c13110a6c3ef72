/** What a camera writes into a picture. */
export type CameraNotes = {
  /** Seconds since 1970; 0 when nobody knows. */
  takenAt: number;
  isMirrored: boolean;
  /** Decides with what it was taken. */
  look: number;
  place?: { lat: number; lon: number } | undefined;
};

/** Every picture's notes are this long, so that its size is known before it is drawn. */
export const NOTES_LENGTH = 420;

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

const hundredths = (value: number) => numbers(5, Math.round(value * 100), 100);

/** The phones and the camera of a family. */
const CAMERAS = [
  { make: "Alder", model: "Alder 7", lens: "Alder 7 main lens 5.6mm f/1.8", focal: 5.6, full: 26, aperture: 1.8 },
  { make: "Alder", model: "Alder 5 Mini", lens: "Alder 5 Mini lens 4.2mm f/2.2", focal: 4.2, full: 28, aperture: 2.2 },
  { make: "Norrland", model: "N-40", lens: "Norrland 35mm f/4", focal: 35, full: 35, aperture: 4 },
];
/** One part of a second, and the sensitivity that belongs to it. */
const EXPOSURES = [
  [1250, 50],
  [250, 100],
  [60, 400],
] as const;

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
export function cameraSegment({ takenAt, isMirrored, look, place }: CameraNotes): Buffer {
  const time = takenAt
    ? new Date(takenAt * 1000).toISOString().slice(0, 19).replace("T", " ").replaceAll("-", ":")
    : "";
  const { make, model, lens, focal, full, aperture } = CAMERAS[look % CAMERAS.length]!;
  const [part, iso] = EXPOSURES[look % EXPOSURES.length]!;
  const pointers = (camera: number, position: number): Field[] => [
    [0x010f, words(make)],
    [0x0110, words(model)],
    [0x0112, numbers(3, isMirrored ? 2 : 1)],
    [0x8769, numbers(4, camera)],
    ...(place ? ([[0x8825, numbers(4, position)]] satisfies Field[]) : []),
  ];
  const first = 8 + directory(pointers(0, 0), 8).length;
  const camera = directory(
    [
      [0x829a, numbers(5, 1, part)],
      [0x829d, hundredths(aperture)],
      [0x8827, numbers(3, iso)],
      ...(time
        ? ([
            [0x9003, words(time)],
            [0x9011, words("+00:00")],
          ] satisfies Field[])
        : []),
      [0x920a, hundredths(focal)],
      [0xa405, numbers(3, full)],
      [0xa434, words(lens)],
    ],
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
