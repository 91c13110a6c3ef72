import { isRecord } from "#shared/readers.ts";

export const MOST_IMAGES = 200;
export const LONGEST_SOURCE = 2048;
export const LONGEST_ALT = 512;

export type PageImage = { src: string; alt: string; width: number; height: number };

const textOf = (value: unknown, longest: number): string =>
  typeof value === "string" ? value.slice(0, longest).toWellFormed() : "";
const measure = (value: unknown): number =>
  typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : 0;

/** The pictures that a page says it has. */
export function boundedPageImages(value: unknown): PageImage[] {
  if (!Array.isArray(value)) return [];
  return value.slice(0, MOST_IMAGES).flatMap((entry: unknown) => {
    if (!isRecord(entry)) return [];
    const src = textOf(entry["src"], LONGEST_SOURCE);
    if (!src || /^data:/i.test(src)) return [];
    const { width, height } = entry;
    return [{ src, alt: textOf(entry["alt"], LONGEST_ALT), width: measure(width), height: measure(height) }];
  });
}
