/** What cameras write into a picture, by the names that devices give it. */
const NAMES: Record<number, string> = {
  0x010f: "Make",
  0x0110: "Model",
  0x829a: "ExposureTime",
  0x829d: "FNumber",
  0x8827: "ISO",
  0x9003: "DateTimeOriginal",
  0x920a: "FocalLength",
  0xa405: "FocalLengthIn35mmFormat",
  0xa434: "LensModel",
};
const CAMERA_FIELDS = 0x8769;
const BYTES: Record<number, number> = { 2: 1, 3: 2, 4: 4, 5: 8 };

type Notes = Record<string, string | number>;

function notesIn(tiff: Buffer): Notes {
  const isLittle = tiff.toString("latin1", 0, 2) === "II";
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const long = (at: number) => (isLittle ? tiff.readUInt32LE(at) : tiff.readUInt32BE(at));
  const valueAt = (type: number, count: number, at: number) => {
    if (type === 2) return tiff.toString("latin1", at, at + count).replace(/\0.*/s, "");
    if (type === 5) return long(at) / long(at + 4);
    return type === 3 ? short(at) : long(at);
  };
  const fields = (directory: number): Notes => {
    const found: Notes = {};
    for (let entry = 0; entry < short(directory); entry += 1) {
      const at = directory + 2 + entry * 12;
      const [tag, type, count] = [short(at), short(at + 2), long(at + 4)];
      const name = NAMES[tag];
      if (tag === CAMERA_FIELDS && directory === long(4)) Object.assign(found, fields(long(at + 8)));
      else if (name) found[name] = valueAt(type, count, (BYTES[type] ?? 1) * count > 4 ? long(at + 8) : at + 8);
    }
    return found;
  };
  return fields(long(4));
}

/** What the camera of a JPEG file has noted in it; nothing where it has none, or they can't be read. */
export function cameraNotesIn(jpeg: Buffer): Notes {
  try {
    for (let at = 2; jpeg.readUInt16BE(at) !== 0xffda; at += 2 + jpeg.readUInt16BE(at + 2))
      if (jpeg.readUInt16BE(at) === 0xffe1 && jpeg.toString("latin1", at + 4, at + 10) === "Exif\0\0")
        return notesIn(jpeg.subarray(at + 10, at + 2 + jpeg.readUInt16BE(at + 2)));
  } catch {
    // It ends in the middle, or is another kind of file.
  }
  return {};
}
