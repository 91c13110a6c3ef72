import { cut } from "#shared/cut.ts";
import type { PlatformActionParam } from "#src/services/apps/platform-actions.ts";

const LONGEST_SHORT = 200;

export const valueText = (value: unknown): string =>
  typeof value === "string" ? value : (JSON.stringify(value, null, 2) ?? "");

/** `isCut`: not all of it is there. */
export function shortValue(value: unknown): { text: string; isCut: boolean } {
  const text = (typeof value === "string" ? value : (JSON.stringify(value) ?? "")).replace(/\s+/g, " ");
  const isCut = text.length > LONGEST_SHORT;
  return { text: isCut ? `${cut(text, LONGEST_SHORT)}…` : text, isCut };
}

export const paramLabel = ({ source, key }: PlatformActionParam): string =>
  source && key ? `${source} ${key}` : source || key;
