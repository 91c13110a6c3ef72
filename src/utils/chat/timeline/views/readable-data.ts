import { isRecord, readJson } from "#shared/readers.ts";

const LINE_END = /\r\n?|\n/;
const isPlain = (value: unknown) => typeof value !== "object" || value === null;
const textOf = (value: unknown): string => (typeof value === "string" ? value : String(value));

function linesOf(value: unknown, indent: string): string[] {
  if (isPlain(value))
    return textOf(value)
      .split(LINE_END)
      .map((line) => indent + line);
  const entries = isRecord(value)
    ? Object.entries(value).map(([name, inner]) => [`${name}:`, inner] as const)
    : undefined;
  return (entries ?? (value as unknown[]).map((inner) => ["–", inner] as const)).flatMap(([mark, inner]) => {
    const isLine = isPlain(inner) && !LINE_END.test(textOf(inner));
    return isLine ? [`${indent}${mark} ${textOf(inner)}`] : [`${indent}${mark}`, ...linesOf(inner, `${indent}  `)];
  });
}

/** Data in lines that people can read. Any other text stays as it is. */
export function readableData(text: string): string {
  if (!/^\s*[[{]/.test(text)) return text;
  return readJson(text, (value) => (isPlain(value) ? undefined : linesOf(value, "").join("\n"))) ?? text;
}
