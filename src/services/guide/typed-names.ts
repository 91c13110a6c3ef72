import { couldBeName, introducedName, withoutIntroduction, withoutNaming } from "#shared/said-name.ts";
import { trimEnd } from "#shared/trim-end.ts";

const LONGEST_NAME = 24;

/** The name in an answer, without a model. Nothing when the answer holds none. */
export function legacyGuideName(input: string, kind: "userName" | "assistantName"): string | undefined {
  const said = trimEnd(input.trim(), "。！!，,.").trim();
  const bare = kind === "userName" ? withoutIntroduction(said) : withoutNaming(said);
  const candidate = bare === said ? said : trimEnd(bare, "吧。！!，,.").trim();
  const quoted = /^(?:“([^“”]*)”|"([^"]*)"|「([^「」]*)」)$/.exec(candidate);
  if (quoted) return groundedGuideName(input, quoted[1] ?? quoted[2] ?? quoted[3]);
  if (couldBeName(candidate)) return groundedGuideName(input, candidate);
  return kind === "userName" ? groundedGuideName(input, introducedName(input, true)) : undefined;
}

const folded = (text: string) => text.replace(/\s+/g, " ").toLocaleLowerCase();

/** A name that the user has never said is never kept. */
export function groundedGuideName(input: string, candidate: unknown): string | undefined {
  const name = typeof candidate === "string" ? candidate.trim() : "";
  // eslint-disable-next-line no-control-regex -- they are what is looked for
  if (!name || Array.from(name).length > LONGEST_NAME || /[\x00-\x1f\x7f]/.test(name)) return undefined;
  return folded(input).includes(folded(name)) ? name.replace(/\s+/g, " ") : undefined;
}
