import type { Size } from "./photo-geometry.ts";

export type OcrLine = { text?: string | undefined; box_ratio?: readonly (readonly number[])[] | undefined };
export type OcrBlock = { key: string; text: string; left: number; top: number; width: number; height: number };

type Geometry = { natural: Size | undefined; container: Size };

/** Where the recognised lines lie on a picture that fills its container. */
export function computeOcrBlocks(lines: readonly OcrLine[], { natural, container }: Geometry): OcrBlock[] {
  if (!natural || !(natural.width > 0 && natural.height > 0 && container.width > 0 && container.height > 0)) return [];
  const scale = Math.min(container.width / natural.width, container.height / natural.height);
  const [width, height] = [natural.width * scale, natural.height * scale];
  const [left, top] = [(container.width - width) / 2, (container.height - height) / 2];
  return lines.flatMap(({ text = "", box_ratio: points = [] }, at) => {
    const words = text.trim();
    if (!words || points.length < 4) return [];
    const [xs, ys] = [0, 1].map((axis) => points.map((point) => point[axis] ?? Number.NaN));
    const [x1, y1] = [Math.min(...xs!), Math.min(...ys!)];
    const block = {
      key: `${at}:${words.slice(0, 8)}`,
      text: words,
      left: left + x1 * width,
      top: top + y1 * height,
      width: (Math.max(...xs!) - x1) * width,
      height: (Math.max(...ys!) - y1) * height,
    };
    return block.width > 0 && block.height > 0 ? [block] : [];
  });
}

export type ImageOcrResult = {
  found?: boolean | undefined;
  text?: string | undefined;
  lines?: readonly OcrLine[] | undefined;
  ocr_at?: number | undefined;
};

/** The words of a picture in the order of reading. */
export function ocrResultText(result: ImageOcrResult | undefined): string {
  if (result?.found !== true) return "";
  const whole = result.text?.trim();
  return (
    whole ||
    (result.lines ?? [])
      .map(({ text = "" }) => text.trim())
      .filter(Boolean)
      .join("\n")
  );
}
