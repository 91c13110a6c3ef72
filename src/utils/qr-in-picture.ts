/** Codes in a photo are small: more than this only takes longer. */
const LONGEST_SIDE = 1600;

/** The first code in a picture that somebody can use. One picture may hold several, so that its halves are read, too. */
export async function codeInPicture(file: Blob, isWanted: (text: string) => boolean): Promise<string | undefined> {
  const { decodeQR } = await import("qr/decode.js");
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height));
  const [width, height] = [Math.round(picture.width * scale), Math.round(picture.height * scale)];
  const canvas = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
  canvas?.drawImage(picture, 0, 0, width, height);
  picture.close();
  const [halfWidth, halfHeight] = [Math.ceil(width / 2), Math.ceil(height / 2)];
  const parts = [
    [0, 0, width, height],
    [0, 0, halfWidth, height],
    [width - halfWidth, 0, halfWidth, height],
    [0, 0, width, halfHeight],
    [0, height - halfHeight, width, halfHeight],
  ] as const;
  for (const [x, y, w, h] of parts) {
    const data = canvas?.getImageData(x, y, w, h);
    try {
      const text = data && decodeQR({ width: w, height: h, data: data.data });
      if (text && isWanted(text)) return text;
    } catch {
      // There is none in this part.
    }
  }
  return undefined;
}
