import type { PlatformActionParam } from "#src/services/apps/platform-actions.ts";

const LONGEST_SHORT = 200;

export const valueText = (value: unknown): string =>
  typeof value === "string" ? value : (JSON.stringify(value, null, 2) ?? "");

export function shortValue(value: unknown): string {
  const text = (typeof value === "string" ? value : (JSON.stringify(value) ?? "")).replace(/\s+/g, " ");
  return text.length > LONGEST_SHORT ? `${text.slice(0, LONGEST_SHORT)}…` : text;
}

export const paramLabel = ({ source, key }: PlatformActionParam): string =>
  source && key ? `${source} ${key}` : source || key;

/** Controls beside line breaks, marks that turn the direction of what follows, and what has no width. */
const UNSEEN = /((?![\n\r])[\p{Cc}\p{Cf}])/u;

/** Words of an app as they are: in a direction of their own, and with what couldn't be seen spelled out. */
export const ForeignText = ({ children }: { children: string }) => (
  <bdi>
    {children.split(UNSEEN).map((part, at) =>
      at % 2 ? (
        <span key={at} className="mx-px rounded-chip px-1 text-tertiary ring-1 ring-line-strong ring-inset">
          {part === "\t" ? "⇥" : `U+${part.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")}`}
        </span>
      ) : (
        part
      ),
    )}
  </bdi>
);
