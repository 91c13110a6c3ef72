import { AvatarNormalizationError } from "./load-picture.ts";

/** A square of a picture, in its own pixels. */
export type CropSquare = { x: number; y: number; size: number };
export type Measures = { width: number; height: number };

export const MAX_AVATAR_PIXELS = 50_000_000;
/** Below that many pixels an enlarged picture is only blurred. */
const LEAST_SIDE = 96;
const MOST_ZOOM = 8;

/** What is shown of a picture: the middle of the square, and how often its side goes into the picture's shorter one. */
export type Framing = { x: number; y: number; zoom: number };

export const wholePicture = ({ width, height }: Measures): Framing => ({ x: width / 2, y: height / 2, zoom: 1 });
export const mostZoom = ({ width, height }: Measures): number =>
  Math.max(1, Math.min(MOST_ZOOM, Math.min(width, height) / LEAST_SIDE));

export function squareOf({ x, y, zoom }: Framing, { width, height }: Measures): CropSquare {
  const size = Math.min(width, height) / zoom;
  return { x: x - size / 2, y: y - size / 2, size };
}

const between = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** Moves by parts of the square and changes the zoom; the square never leaves the picture. */
export function reframed(now: Framing, picture: Measures, { x = 0, y = 0, by = 1 }): Framing {
  const zoom = between(now.zoom * by, 1, mostZoom(picture));
  const { size } = squareOf({ ...now, zoom }, picture);
  const half = size / 2;
  return {
    zoom,
    x: between(now.x + x * size, half, picture.width - half),
    y: between(now.y + y * size, half, picture.height - half),
  };
}

export type AvatarPreset = { size: number; maxOutputBytes: number; quality: number };
export const avatarPreset: AvatarPreset = { size: 512, maxOutputBytes: 2 * 1024 * 1024, quality: 0.9 };

/** The square as a small JPEG, which is all that leaves this computer. */
export async function normalizeAvatar(
  picture: HTMLImageElement,
  crop: CropSquare,
  { size, maxOutputBytes, quality }: AvatarPreset = avatarPreset,
): Promise<File> {
  const { naturalWidth: width, naturalHeight: height } = picture;
  if (width * height > MAX_AVATAR_PIXELS) throw new AvatarNormalizationError("pixels-too-large");
  const { x, y, size: side } = crop;
  const isInside = x >= 0 && y >= 0 && side > 0 && x + side <= width + 1 && y + side <= height + 1;
  if (!isInside) throw new AvatarNormalizationError("process-failed");
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = size;
  const pen = canvas.getContext("2d");
  if (!pen) throw new AvatarNormalizationError("browser-unsupported");
  // What is transparent would turn black.
  pen.fillStyle = "white";
  pen.fillRect(0, 0, size, size);
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, x, y, side, side, 0, 0, size, size);
  const drawn = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", quality));
  if (!drawn) throw new AvatarNormalizationError("process-failed");
  if (drawn.size > maxOutputBytes) throw new AvatarNormalizationError("output-too-large");
  return new File([drawn], "avatar.jpg", { type: "image/jpeg" });
}
