import { uiLocale } from "#src/i18n/index.ts";
/** What a row of the details says: a text, or a word of ours for a number of the camera. */
export type Formatted = { value: string } | { valueKey: MediaWord };
export type MediaWord =
  | "meteringAverage"
  | "meteringCenterWeighted"
  | "meteringSpot"
  | "meteringMultiSpot"
  | "meteringMultiSegment"
  | "meteringPartial"
  | "other"
  | "exposureManual"
  | "exposureNormal"
  | "exposureAperturePriority"
  | "exposureShutterPriority"
  | "exposureCreative"
  | "exposureAction"
  | "exposurePortrait"
  | "exposureLandscape"
  | "exposureEasy"
  | "exposureProgram"
  | "exposureDepthOfField"
  | "exposureBulb"
  | "flashFired"
  | "flashNot"
  | "automatic"
  | "manual"
  | "mono"
  | "stereo";
export type Formatter = (value: unknown, tag: string) => Formatted | undefined;

/** How programs write that they know nothing. */
const INVALID_TEXT: ReadonlySet<string> = new Set([
  "",
  "-",
  "--",
  "n/a",
  "na",
  "none",
  "null",
  "undefined",
  "unknown",
  "undef",
  "(none)",
]);

export function textFrom(value: unknown): string | undefined {
  if (Array.isArray(value)) return value.flatMap((part) => textFrom(part) ?? []).join(", ") || undefined;
  if (typeof value === "number") return Number.isFinite(value) ? String(value) : undefined;
  const text = typeof value === "string" ? value.trim() : "";
  return INVALID_TEXT.has(text.toLowerCase()) ? undefined : text;
}

const MEASURE = /^([-+]?\d+(?:\.\d+)?)(?: *(?:[a-z]+(?:\/s|bits?)?|°))?$/i;
export function numberFrom(value: unknown): number | undefined {
  if (typeof value === "number") return Number.isFinite(value) ? value : undefined;
  const number = typeof value === "string" ? MEASURE.exec(value.trim())?.[1] : undefined;
  return number === undefined ? undefined : Number(number);
}

export const trimNumber = (value: number, digits = 2): string =>
  value.toLocaleString(uiLocale(), { maximumFractionDigits: digits, useGrouping: false });
const positive = (value: unknown): number | undefined => {
  const number = numberFrom(value);
  return number !== undefined && number > 0 ? number : undefined;
};
const said = (value: string | undefined): Formatted | undefined => (value ? { value } : undefined);
export const textValue: Formatter = (value) => said(textFrom(value));

const sides = (width: number, height: number): Formatted | undefined =>
  width > 0 && height > 0 ? { value: `${Math.round(width)} × ${Math.round(height)}` } : undefined;

export const formatDimensions: Formatter = (value) => {
  if (Array.isArray(value)) return sides(Number(value[0]), Number(value[1]));
  const [, width, height] = /^(\d+(?:\.\d+)?)(?:\s*[x×]\s*|\s+)(\d+(?:\.\d+)?)$/i.exec(textFrom(value) ?? "") ?? [];
  return sides(Number(width), Number(height));
};
export const formatDimensionPair = (width: unknown, height: unknown): Formatted | undefined =>
  sides(positive(width) ?? 0, positive(height) ?? 0);

export const formatFocalLength: Formatter = (value) => {
  const written = typeof value === "string" ? /^(\d+(?:\.\d+)?)\s*mm(?:$|\s*\()/i.exec(value.trim())?.[1] : undefined;
  const length = written ? Number(written) : positive(value);
  return length ? { value: `${trimNumber(length, 1)} mm` } : undefined;
};

const METERING: Record<number, MediaWord> = {
  1: "meteringAverage",
  2: "meteringCenterWeighted",
  3: "meteringSpot",
  4: "meteringMultiSpot",
  5: "meteringMultiSegment",
  6: "meteringPartial",
  255: "other",
};
const EXPOSURE: Record<number, MediaWord> = {
  1: "exposureManual",
  2: "exposureNormal",
  3: "exposureAperturePriority",
  4: "exposureShutterPriority",
  5: "exposureCreative",
  6: "exposureAction",
  7: "exposurePortrait",
  8: "exposureLandscape",
};
const CANON: Record<number, MediaWord> = {
  0: "exposureEasy",
  1: "exposureProgram",
  2: "exposureShutterPriority",
  3: "exposureAperturePriority",
  4: "exposureManual",
  5: "exposureDepthOfField",
  7: "exposureBulb",
};
const wordIn = (words: Record<number, MediaWord>, value: unknown): Formatted | undefined => {
  const number = numberFrom(value);
  if (number === undefined) return said(textFrom(value));
  const word = words[number];
  return word ? { valueKey: word } : undefined;
};
export const formatMeteringMode: Formatter = (value) => wordIn(METERING, value);
export const formatExposureMode: Formatter = (value, tag) =>
  wordIn(tag === "CanonExposureMode" ? CANON : EXPOSURE, value);

export const formatExposureTime: Formatter = (value) => {
  const [, over, under] =
    (typeof value === "string" && /^(\d+)\s*\/\s*(\d+)\s*(?:s|sec|seconds?)?$/i.exec(value.trim())) || [];
  if (over && Number(under) > 0) return { value: `${over}/${under} s` };
  const seconds = positive(value);
  if (!seconds) return undefined;
  return { value: seconds < 1 ? `1/${Math.max(1, Math.round(1 / seconds))} s` : `${trimNumber(seconds)} s` };
};

export const formatAperture: Formatter = (value) => {
  const number = positive(typeof value === "string" ? value.replace(/^f\/?/i, "") : value);
  return number ? { value: `f/${trimNumber(number, 1)}` } : undefined;
};
export const formatExposureCompensation: Formatter = (value) => {
  const number = numberFrom(value);
  return number === undefined ? said(textFrom(value)) : { value: `${number > 0 ? "+" : ""}${trimNumber(number)} EV` };
};
export const formatFlash: Formatter = (value) => {
  const number = numberFrom(value);
  return number === undefined ? said(textFrom(value)) : { valueKey: number % 2 === 1 ? "flashFired" : "flashNot" };
};
export const formatWhiteBalance: Formatter = (value) => wordIn({ 0: "automatic", 1: "manual" }, value);
export const formatColorSpace: Formatter = (value) => {
  const known = { 1: "sRGB", 65535: "Uncalibrated" }[numberFrom(value) ?? -1];
  return said(known ?? textFrom(value));
};

export function formatGps(raw: Readonly<Record<string, unknown>>): Formatted | undefined {
  const position = textFrom(raw["GPSPosition"]);
  if (position) return { value: position };
  const [latitude, longitude] = [textFrom(raw["GPSLatitude"]), textFrom(raw["GPSLongitude"])];
  if (!latitude || !longitude) return undefined;
  const height = raw["GPSAltitude"];
  const altitude = typeof height === "number" ? `${trimNumber(height)} m` : textFrom(height);
  return { value: [latitude, longitude, altitude].filter(Boolean).join(", ") };
}

function secondsOf(value: unknown): number | undefined {
  if (typeof value === "number") return Number.isFinite(value) ? value : undefined;
  if (typeof value !== "string") return undefined;
  const text = value.trim().replace(/(?<!\s)\s*\((?:approx|approximate)\)$/i, "");
  const plain = /^(\d+(?:\.\d+)?)\s*(?:s|sec|seconds?)?$/i.exec(text)?.[1];
  if (plain) return Number(plain);
  if (!/^\d+(?:\.\d+)?(?::\d+(?:\.\d+)?){1,2}$/.test(text)) return undefined;
  return text.split(":").reduce((sum, part) => sum * 60 + Number(part), 0);
}
export const formatDuration: Formatter = (value) => {
  const seconds = Math.round(secondsOf(value) ?? -1);
  if (seconds < 0) return undefined;
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return { value: parts.map((part) => String(part).padStart(2, "0")).join(":") };
};

export const formatContainer: Formatter = (value) => {
  const text = textFrom(value);
  if (!text) return undefined;
  const known = text.toLowerCase();
  if (known === "video/mp4" || known === "mp4") return { value: "MP4" };
  if (["video/quicktime", "mov", "quicktime"].includes(known)) return { value: "QuickTime / MOV" };
  return { value: text.includes("/") ? text.slice(text.lastIndexOf("/") + 1).toUpperCase() : text };
};

const STEPS: Record<string, number> = { g: 1e9, m: 1e6, k: 1e3 };
export function bitrateInBps(value: unknown): number | undefined {
  if (typeof value === "number") return Number.isFinite(value) && value > 0 ? value : undefined;
  const [, number, unit = ""] =
    /^(\d+(?:\.\d+)?)\s*(bps|[kmg]bps|[kmg]bit\/s)?$/i.exec(typeof value === "string" ? value.trim() : "") ?? [];
  const rate = Number(number ?? 0) * (STEPS[unit[0]?.toLowerCase() ?? ""] ?? 1);
  return rate > 0 ? rate : undefined;
}
export const formatBitrate: Formatter = (value) => {
  const rate = bitrateInBps(value);
  if (!rate) return undefined;
  return { value: rate >= 1e6 ? `${trimNumber(rate / 1e6, 1)} Mbps` : `${trimNumber(rate / 1e3, 0)} kbps` };
};

export const formatSampleRate: Formatter = (value) => {
  const [, number, unit] = (typeof value === "string" && /^(\d+(?:\.\d+)?)\s*(khz|hz)$/i.exec(value.trim())) || [];
  if (number && Number(number) > 0)
    return { value: `${trimNumber(Number(number))} ${unit?.toLowerCase() === "khz" ? "kHz" : "Hz"}` };
  const rate = positive(value);
  if (!rate) return undefined;
  return { value: rate >= 1000 ? `${trimNumber(rate / 1000)} kHz` : `${trimNumber(rate)} Hz` };
};

const withUnit =
  (unit: string): Formatter =>
  (value) => {
    const number = positive(value);
    return number ? { value: `${trimNumber(number)}${unit}` } : undefined;
  };
export const formatFrameRate = withUnit(" fps");
export const formatBitDepth = withUnit(" bit");
export const formatRotation: Formatter = (value) => {
  const number = numberFrom(value);
  return number === undefined ? undefined : { value: `${trimNumber(number)}°` };
};
export const formatChannels: Formatter = (value) => wordIn({ 1: "mono", 2: "stereo" }, value) ?? said(textFrom(value));

/** When the camera says that it took the picture, by its own clock. */
export function formatPhotoCaptureTime(value: unknown): string {
  const pattern =
    /^(\d{4})([:-])(\d{2})\2(\d{2})[ T](\d{2}:\d{2}:\d{2})(?:\.\d+)?(?:Z|[+-](?:[01]\d|2[0-3]):?[0-5]\d)?$/;
  const [, year = "0000", , month, day, time] = (typeof value === "string" && pattern.exec(value.trim())) || [];
  if (year === "0000") return "-";
  const text = `${year}-${month}-${day}T${time}`;
  const read = new Date(`${text}Z`);
  const isReal = !Number.isNaN(read.getTime()) && read.toISOString().startsWith(text);
  return isReal ? text.replace("T", " ") : "-";
}
