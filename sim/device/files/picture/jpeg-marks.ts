/** One colour of a picture. Its blocks of 8 by 8 pixels are `h` by `v` times as many as the coarsest colour's. */
export type Component = { id: number; h: number; v: number; scale: number[]; dc: Uint16Array; ac: Uint16Array };

export type JpegMarks = {
  width: number;
  height: number;
  components: Component[];
  /** So many units of blocks stand between two marks; 0 for none. */
  restart: number;
  /** How the camera was held, as EXIF counts it. */
  orientation: number;
  /** Where the coded picture begins. */
  start: number;
};

const NONE = new Uint16Array();

/** Reads everything before the coded picture; undefined for another kind than those that cameras write. */
export function readJpegMarks(bytes: Buffer): JpegMarks | undefined {
  if (bytes.readUInt16BE(0) !== 0xffd8) return undefined;
  const scales = new Map<number, number[]>();
  const codes = new Map<number, Uint16Array>();
  const marks: JpegMarks = { width: 0, height: 0, components: [], restart: 0, orientation: 1, start: 0 };
  const scaleOf = new Map<Component, number>();
  for (let at = 2; at + 4 <= bytes.length;) {
    const mark = bytes.readUInt16BE(at);
    const end = at + 2 + bytes.readUInt16BE(at + 2);
    const part = bytes.subarray(at + 4, end);
    at = end;
    if (mark === 0xffe1) marks.orientation = orientationIn(part) ?? marks.orientation;
    else if (mark === 0xffdb) readScales(part, scales);
    else if (mark === 0xffc4) readCodes(part, codes);
    else if (mark === 0xffdd) marks.restart = part.readUInt16BE(0);
    else if (mark === 0xffc0 || mark === 0xffc1) {
      marks.height = part.readUInt16BE(1);
      marks.width = part.readUInt16BE(3);
      for (let one = 6; one + 3 <= part.length; one += 3) {
        const [id = 0, sampling = 0, scale = 0] = part.subarray(one, one + 3);
        const component = { id, h: sampling >> 4, v: sampling & 15, scale: [], dc: NONE, ac: NONE };
        marks.components.push(component);
        scaleOf.set(component, scale);
      }
    } else if (mark === 0xffda) {
      for (const component of marks.components) {
        const place = 1 + 2 * marks.components.indexOf(component);
        const tables = part[place + 1] ?? 0;
        component.scale = scales.get(scaleOf.get(component) ?? 0) ?? [];
        component.dc = codes.get(tables >> 4) ?? NONE;
        component.ac = codes.get(16 + (tables & 15)) ?? NONE;
      }
      const isWhole = marks.components.every(({ scale, dc, ac }) => scale.length && dc.length && ac.length);
      return isWhole && [1, 3].includes(marks.components.length) && marks.width && marks.height
        ? { ...marks, start: end }
        : undefined;
    } else if (mark < 0xffc4 || mark > 0xfffe || (mark > 0xffc4 && mark < 0xffd0)) return undefined;
  }
  return undefined;
}

function readScales(part: Buffer, scales: Map<number, number[]>): void {
  for (let at = 0; at < part.length;) {
    const head = part[at++] ?? 0;
    const isWide = head >> 4 === 1;
    scales.set(
      head & 15,
      Array.from({ length: 5 }, (_, one) => (isWide ? part.readUInt16BE(at + 2 * one) : (part[at + one] ?? 1))),
    );
    at += isWide ? 128 : 64;
  }
}

/** For any sixteen bits the length of the code that they begin with, and its meaning: `length << 8 | meaning`. */
function readCodes(part: Buffer, codes: Map<number, Uint16Array>): void {
  for (let at = 0; at < part.length;) {
    const head = part[at] ?? 0;
    const counts = part.subarray(at + 1, at + 17);
    at += 17;
    const table = new Uint16Array(65_536);
    let next = 0;
    for (const [index, count] of counts.entries()) {
      const room = 1 << (15 - index);
      for (let one = 0; one < count; one += 1, next += room)
        table.fill(((index + 1) << 8) | (part[at++] ?? 0), next, next + room);
    }
    codes.set(head, table);
  }
}

function orientationIn(part: Buffer): number | undefined {
  if (part.toString("latin1", 0, 6) !== "Exif\0\0") return undefined;
  const tiff = part.subarray(6);
  const isLittle = tiff.toString("latin1", 0, 2) === "II";
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const first = isLittle ? tiff.readUInt32LE(4) : tiff.readUInt32BE(4);
  for (let entry = 0; entry < short(first); entry += 1) {
    const at = first + 2 + entry * 12;
    if (short(at) === 0x0112) return short(at + 8);
  }
  return undefined;
}
