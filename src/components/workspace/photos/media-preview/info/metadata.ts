import * as to from "./values.ts";

type Raw = Readonly<Record<string, unknown>>;
/** What a row tells. */
export type MediaFact =
  | "captureTime"
  | "dimensions"
  | "make"
  | "cameraModel"
  | "colorSpace"
  | "focalLength"
  | "meteringMode"
  | "aperture"
  | "exposureMode"
  | "exposureTime"
  | "flash"
  | "iso"
  | "firmware"
  | "lensModel"
  | "maxAperture"
  | "exposureCompensation"
  | "whiteBalance"
  | "gps"
  | "codec"
  | "resolution"
  | "frameRate"
  | "duration"
  | "container"
  | "videoBitrate"
  | "audioFormat"
  | "audioChannels"
  | "sampleRate"
  | "colorPrimaries"
  | "bitDepth"
  | "rotation"
  | "audioBitrate"
  | "artist"
  | "album"
  | "year"
  | "genre"
  | "bitsPerSample"
  | "focalLength35mm";
export type MediaMetadataRow = { key: MediaFact; value?: string; valueKey?: to.MediaWord };
type Line = readonly [
  key: MediaFact,
  tags: readonly string[],
  format: to.Formatter,
  otherwise?: (raw: Raw) => to.Formatted | undefined,
];

const IMAGE: readonly Line[] = [
  ["captureTime", ["DateTimeOriginal", "CreateDate"], to.textValue],
  [
    "dimensions",
    ["ImageSize", "DefaultCropSize"],
    to.formatDimensions,
    (raw) => to.formatDimensionPair(raw["ImageWidth"], raw["ImageHeight"]),
  ],
  ["make", ["Make"], to.textValue],
  ["cameraModel", ["Model", "CameraModelName"], to.textValue],
  ["colorSpace", ["ColorSpace"], to.formatColorSpace],
  ["focalLength", ["FocalLength"], to.formatFocalLength],
  ["meteringMode", ["MeteringMode"], to.formatMeteringMode],
  ["aperture", ["Aperture", "FNumber"], to.formatAperture],
  ["exposureMode", ["ExposureProgram", "CanonExposureMode"], to.formatExposureMode],
  ["exposureTime", ["ExposureTime"], to.formatExposureTime],
  ["flash", ["Flash", "CanonFlashMode"], to.formatFlash],
  ["iso", ["ISO"], to.textValue],
  ["firmware", ["FirmwareVersion", "Software"], to.textValue],
  ["lensModel", ["LensModel", "LensType", "LensID"], to.textValue],
  ["maxAperture", ["MaxApertureValue"], to.formatAperture],
  ["exposureCompensation", ["ExposureCompensation"], to.formatExposureCompensation],
  ["whiteBalance", ["WhiteBalance"], to.formatWhiteBalance],
  ["gps", [], to.textValue, to.formatGps],
];
const VIDEO: readonly Line[] = [
  ["captureTime", ["CreateDate", "MediaCreateDate"], to.textValue],
  ["codec", ["CompressorName", "CompressorID"], to.textValue],
  [
    "resolution",
    ["ImageSize"],
    to.formatDimensions,
    (raw) => to.formatDimensionPair(raw["SourceImageWidth"], raw["SourceImageHeight"]),
  ],
  ["frameRate", ["VideoFrameRate"], to.formatFrameRate],
  ["duration", ["Duration"], to.formatDuration],
  ["container", ["MIMEType", "FileType"], to.formatContainer],
  ["videoBitrate", ["AvgBitrate"], to.formatBitrate],
  ["audioFormat", ["AudioFormat"], to.textValue],
  ["audioChannels", ["AudioChannels"], to.formatChannels],
  ["sampleRate", ["AudioSampleRate"], to.formatSampleRate],
  ["colorPrimaries", ["ColorPrimaries"], to.textValue],
  ["bitDepth", ["BitDepth"], to.formatBitDepth],
  ["rotation", ["Rotation"], to.formatRotation],
];
const AUDIO: readonly Line[] = [
  ["duration", ["Duration"], to.formatDuration],
  ["audioFormat", ["Encoding", "AudioFormat", "FileType"], to.textValue],
  ["sampleRate", ["SampleRate", "AudioSampleRate"], to.formatSampleRate],
  ["audioBitrate", ["AudioBitrate", "AvgBitrate"], to.formatBitrate],
  ["audioChannels", ["Channels", "AudioChannels", "NumChannels"], to.formatChannels],
  ["artist", ["Artist"], to.textValue],
  ["album", ["Album"], to.textValue],
  ["year", ["Year"], to.textValue],
  ["genre", ["Genre"], to.textValue],
  ["bitsPerSample", ["AudioBitsPerSample", "BitDepth", "BitsPerSample"], to.formatBitDepth],
];

function firstFormatted(raw: Raw, tags: readonly string[], format: to.Formatter): to.Formatted | undefined {
  for (const tag of tags) {
    const found = format(raw[tag], tag);
    if (found) return found;
  }
  return undefined;
}

const rowsOf = (lines: readonly Line[], raw: Raw): MediaMetadataRow[] =>
  lines.flatMap(([key, tags, format, otherwise]) => {
    const found = firstFormatted(raw, tags, format) ?? otherwise?.(raw);
    return found ? [{ key, ...found }] : [];
  });

export const mapImageMetadata = (raw: Raw): MediaMetadataRow[] => rowsOf(IMAGE, raw);
export const mapVideoMetadata = (raw: Raw): MediaMetadataRow[] => rowsOf(VIDEO, raw);
export const mapAudioMetadata = (raw: Raw): MediaMetadataRow[] => rowsOf(AUDIO, raw);

/** Every photo has these rows, with a dash for what isn't known. */
const PHOTO_CAMERA_KEYS: readonly MediaFact[] = [
  "make",
  "cameraModel",
  "lensModel",
  "focalLength",
  "focalLength35mm",
  "aperture",
  "exposureTime",
  "iso",
];
const PHOTO_MAPPED_KEYS: ReadonlySet<MediaFact> = new Set([...PHOTO_CAMERA_KEYS, "captureTime", "dimensions"]);

export function mapPhotoCaptureMetadata(raw: Raw = {}) {
  const equivalent = to.formatFocalLength(raw["FocalLengthIn35mmFormat"], "");
  const rows = [...mapImageMetadata(raw), ...(equivalent ? [{ key: "focalLength35mm" as const, ...equivalent }] : [])];
  const known = new Map(rows.map((row) => [row.key, row]));
  return {
    capturedAt: to.formatPhotoCaptureTime(raw["DateTimeOriginal"]),
    dimensions: known.get("dimensions")?.value,
    cameraRows: [
      ...PHOTO_CAMERA_KEYS.map((key): MediaMetadataRow => known.get(key) ?? { key, value: "-" }),
      ...rows.filter(({ key }) => !PHOTO_MAPPED_KEYS.has(key)),
    ],
  };
}
