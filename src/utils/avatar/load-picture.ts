import { drawablePhoto } from "../phone-photo.ts";

/** Why a picture can't become an avatar; each has its sentence. */
export type AvatarProblem =
  | "invalid-type"
  | "input-too-large"
  | "pixels-too-large"
  | "decode-failed"
  | "browser-unsupported"
  | "output-too-large"
  | "process-failed"
  | "read-failed";

export class AvatarNormalizationError extends Error {
  override readonly name = "AvatarNormalizationError";
  readonly problem: AvatarProblem;

  constructor(problem: AvatarProblem, options?: ErrorOptions) {
    super(problem, options);
    this.problem = problem;
  }
}

export const MAX_AVATAR_INPUT_BYTES = 8 * 1024 * 1024;

/** What somebody has chosen: a file of this computer or of the device, or the address of a picture. */
export type PictureSource = Blob | string;

const GENERIC_TYPES = new Set(["", "application/octet-stream", "binary/octet-stream"]);
const IMAGE_NAME = /\.(png|jpe?g|gif|webp|avif|bmp|hei[cf])$/i;
const HEIC_NAME = /\.hei[cf]$/i;

/** Whether a file of this name can be read here. */
export const isPictureName = (name: string): boolean => IMAGE_NAME.test(name);

const nameOf = (source: PictureSource): string => {
  if (typeof source === "string") return URL.parse(source)?.pathname ?? "";
  return source instanceof File ? source.name : "";
};
const mediaType = (type: string) => type.split(";")[0]?.trim().toLowerCase() ?? "";

function requireImage(type: string, source: PictureSource): void {
  const known = mediaType(type);
  if (!known.startsWith("image/") && !(GENERIC_TYPES.has(known) && IMAGE_NAME.test(nameOf(source)))) {
    throw new AvatarNormalizationError("invalid-type");
  }
}

/** The picture itself. What is too large is refused before it is read, or as soon as that shows. */
export async function loadBoundedImageBlob(source: PictureSource, signal?: AbortSignal): Promise<Blob> {
  const given = typeof source === "string" ? await fetchBounded(source, signal) : source;
  if (given.size > MAX_AVATAR_INPUT_BYTES) throw new AvatarNormalizationError("input-too-large");
  requireImage(given.type, source);
  return given;
}

async function fetchBounded(address: string, signal?: AbortSignal): Promise<Blob> {
  const response = await fetch(address, signal ? { signal } : {});
  if (!response.ok) throw new TypeError(`Failed to fetch image (${response.status})`);
  const type = response.headers.get("content-type") ?? "";
  const reader = response.body?.getReader();
  const refuse = async (problem: AvatarProblem) => {
    await reader?.cancel();
    return new AvatarNormalizationError(problem);
  };
  if (Number(response.headers.get("content-length")) > MAX_AVATAR_INPUT_BYTES) throw await refuse("input-too-large");
  try {
    requireImage(type, address);
  } catch {
    throw await refuse("invalid-type");
  }
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let bytes = 0;
  for (let piece = await reader?.read(); piece && !piece.done; piece = await reader?.read()) {
    bytes += piece.value.length;
    if (bytes > MAX_AVATAR_INPUT_BYTES) throw await refuse("input-too-large");
    pieces.push(piece.value);
  }
  return new Blob(pieces, { type: type || "application/octet-stream" });
}

/** What phones write, and no browser here draws. */
export function isHeicSource(blob: Blob, source: PictureSource): boolean {
  const type = mediaType(blob.type);
  return type === "image/heic" || type === "image/heif" || (GENERIC_TYPES.has(type) && HEIC_NAME.test(nameOf(source)));
}

const decodeHeicBlob = (blob: Blob): Promise<Blob> => drawablePhoto(blob, 0.85);

/** The picture in a form that can be drawn. */
export async function loadAvatarCropBlob(
  source: PictureSource,
  { signal, decode = decodeHeicBlob }: { signal?: AbortSignal; decode?: typeof decodeHeicBlob } = {},
): Promise<Blob> {
  const blob = await loadBoundedImageBlob(source, signal);
  if (!isHeicSource(blob, source)) return blob;
  return decode(blob).catch((cause: unknown) => {
    throw new AvatarNormalizationError("decode-failed", { cause });
  });
}
