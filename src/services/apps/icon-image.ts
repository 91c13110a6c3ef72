const SIDE = 256;
export const LARGEST_ICON_FILE = 8 * 1024 * 1024;
const LONGEST_ICON = 65_536;
const QUALITIES = [0.85, 0.7, 0.55];

type AppIconFailure = "invalid-type" | "input-too-large" | "decode-failed" | "browser-unsupported" | "output-too-large";

export class AppIconImageError extends Error {
  override readonly name = "AppIconImageError";
  readonly failure: AppIconFailure;

  constructor(failure: AppIconFailure) {
    super(failure);
    this.failure = failure;
  }
}

type Picture = CanvasImageSource & { naturalWidth: number; naturalHeight: number; width: number; height: number };
type Tools = {
  loadImage: (blob: Blob) => Promise<Picture>;
  createCanvas: () => Pick<HTMLCanvasElement, "width" | "height" | "getContext" | "toDataURL">;
};

export async function defaultLoadImage(blob: Blob): Promise<HTMLImageElement> {
  const address = URL.createObjectURL(blob);
  try {
    const image = new Image();
    image.src = address;
    await image.decode();
    return image;
  } catch {
    throw new AppIconImageError("decode-failed");
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** The middle of a picture as an icon that every device can store; they have no means to change pictures themselves. */
export async function normalizeAppIconImage(
  file: Blob,
  { loadImage = defaultLoadImage, createCanvas = () => document.createElement("canvas") }: Partial<Tools> = {},
): Promise<string> {
  if (!file.type.startsWith("image/")) throw new AppIconImageError("invalid-type");
  if (file.size > LARGEST_ICON_FILE) throw new AppIconImageError("input-too-large");
  const image = await loadImage(file);
  const canvas = Object.assign(createCanvas(), { width: SIDE, height: SIDE });
  const context = canvas.getContext("2d");
  if (!context) throw new AppIconImageError("browser-unsupported");
  const [width, height] = [image.naturalWidth || image.width, image.naturalHeight || image.height];
  const side = Math.min(width, height);
  if (!side) throw new AppIconImageError("decode-failed");
  // What can be seen through has no colour in a JPEG.
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, SIDE, SIDE);
  context.drawImage(image, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE, SIDE);
  for (const quality of QUALITIES) {
    const icon = canvas.toDataURL("image/jpeg", quality);
    if (!icon.startsWith("data:image/")) throw new AppIconImageError("browser-unsupported");
    if (icon.length <= LONGEST_ICON) return icon;
  }
  throw new AppIconImageError("output-too-large");
}
