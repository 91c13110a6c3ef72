export type AttachmentKind = "image" | "video";
export type AttachmentProblem =
  | "emptyFile"
  | "unsupportedType"
  | "unsupportedHeader"
  | "extensionMismatch"
  | "mimeMismatch"
  | "imageThenVideo"
  | "videoThenImage"
  | "imageOnlyMax"
  | "videoOnlyMax"
  | "imageTooLarge"
  | "videoTooLarge";

export class AttachmentValidationError extends Error {
  override readonly name = "AttachmentValidationError";
  readonly code: AttachmentProblem;

  constructor(code: AttachmentProblem) {
    super(code);
    this.code = code;
  }
}

/** A report has pictures, or one film. */
export const ATTACHMENT_LIMITS = {
  image: { count: 6, bytes: 10 * 1024 * 1024 },
  video: { count: 1, bytes: 100 * 1024 * 1024 },
} as const;

const TYPES: Readonly<Record<string, string>> = {
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  png: "image/png",
  gif: "image/gif",
  webp: "image/webp",
  heic: "image/heic",
  heif: "image/heif",
  mp4: "video/mp4",
  m4v: "video/x-m4v",
  mov: "video/quicktime",
  webm: "video/webm",
};
export const ACCEPTED_FILES = Object.keys(TYPES)
  .map((extension) => `.${extension}`)
  .join(",");

/** Names by which the same kind of file goes. */
const ALIKE = [
  ["image/heic", "image/heif"],
  ["video/mp4", "video/x-m4v", "video/quicktime"],
];
const areCompatible = (one: string, other: string) =>
  one === other || ALIKE.some((types) => types.includes(one) && types.includes(other));

const GENERIC = new Set(["", "application/octet-stream", "binary/octet-stream"]);
const KNOWN = new Set(Object.values(TYPES));
const kindOf = (type: string | undefined): AttachmentKind | undefined =>
  type && KNOWN.has(type) ? (type.startsWith("image/") ? "image" : "video") : undefined;

const HEAD_BYTES = 4096;
const BRANDS: readonly [type: string, brands: readonly string[]][] = [
  ["image/heic", ["heic", "heix", "hevc", "hevx", "heim", "heis"]],
  ["image/heif", ["heif", "mif1", "msf1"]],
  ["video/quicktime", ["qt  "]],
  ["video/x-m4v", ["M4V ", "M4VH", "M4VP"]],
  ["video/mp4", ["isom", "iso2", "mp41", "mp42", "avc1", "dash", "iso5", "iso6"]],
];

/** What the first bytes of a file show it to be. */
export function sniffMediaMimeFromBytes(bytes: Uint8Array): string | undefined {
  const begins = (...expected: number[]) => expected.every((byte, at) => bytes[at] === byte);
  const words = (from: number, length: number) => String.fromCodePoint(...bytes.subarray(from, from + length));
  if (begins(0xff, 0xd8, 0xff)) return "image/jpeg";
  if (begins(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a)) return "image/png";
  if (["GIF87a", "GIF89a"].includes(words(0, 6))) return "image/gif";
  if (words(0, 4) === "RIFF" && words(8, 4) === "WEBP") return "image/webp";
  if (begins(0x1a, 0x45, 0xdf, 0xa3)) return "video/webm";
  if (words(4, 4) !== "ftyp") return undefined;
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0);
  const brands = [words(8, 4)];
  for (let at = 16; at + 4 <= Math.min(length, bytes.length); at += 4) brands.push(words(at, 4));
  return BRANDS.find(([, known]) => known.some((brand) => brands.includes(brand)))?.[0];
}

/** A file that is ready to go along. */
export type PendingAttachment = { id: string; file: File; kind: AttachmentKind; mimeType: string };

function limitProblem(kind: AttachmentKind, size: number, taken: readonly PendingAttachment[]) {
  const locked = taken[0]?.kind;
  if (locked && locked !== kind) return kind === "image" ? "videoThenImage" : "imageThenVideo";
  if (taken.length >= ATTACHMENT_LIMITS[kind].count) return `${kind}OnlyMax` as const;
  return size > ATTACHMENT_LIMITS[kind].bytes ? (`${kind}TooLarge` as const) : undefined;
}

/** Looks at a file before anything is sent: its name, its bytes and what the system says have to agree. */
export async function validateAttachmentFile(
  file: File,
  taken: readonly PendingAttachment[],
): Promise<Pick<PendingAttachment, "kind" | "mimeType">> {
  const refuse = (code: AttachmentProblem) => new AttachmentValidationError(code);
  if (file.size <= 0) throw refuse("emptyFile");
  const named = TYPES[/\.([^.]+)$/.exec(file.name)?.[1]?.toLowerCase() ?? ""];
  if (!named) throw refuse("unsupportedType");
  const shown = sniffMediaMimeFromBytes(new Uint8Array(await file.slice(0, HEAD_BYTES).arrayBuffer()));
  const kind = kindOf(shown);
  if (!shown || !kind) throw refuse("unsupportedHeader");
  if (kindOf(named) !== kind || !areCompatible(named, shown)) throw refuse("extensionMismatch");
  const told = file.type.split(";")[0]!.trim().toLowerCase();
  if (!GENERIC.has(told)) {
    if (!kindOf(told)) throw refuse("unsupportedType");
    if (!areCompatible(told, shown)) throw refuse("mimeMismatch");
  }
  const problem = limitProblem(kind, file.size, taken);
  if (problem) throw refuse(problem);
  return { kind, mimeType: GENERIC.has(told) ? shown : told };
}
