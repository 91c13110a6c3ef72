import type { AgentProfile } from "#src/services/local-server/domains/agent-changes.ts";
import { mergeTexts } from "#src/utils/merge-texts.ts";

/** What an agent knows, in sections. The user writes them, and so does the agent. */
export type Section = AgentProfile["user"][number];
export type SectionText = { title: string; body: string };

export const textOf = ({ title = "", body = "" }: Section): SectionText => ({ title, body });
export const isSameText = (one: Section, other: Section): boolean =>
  (one.title ?? "") === (other.title ?? "") && (one.body ?? "") === (other.body ?? "");

/** Sections as a text with a line for each, and back, with whatever else the device has said of them. */
export function sectionsAsText() {
  const known = new Map<string, Section>();
  return {
    asText: (sections: readonly Section[]): string =>
      sections
        .map((section) => {
          const line = JSON.stringify(textOf(section));
          known.set(line, section);
          return line;
        })
        .join("\n"),
    sectionsIn: (text: string): readonly Section[] =>
      text
        .split("\n")
        .filter(Boolean)
        .map((line) => known.get(line) ?? (JSON.parse(line) as Section)),
  };
}

export type SectionChange = {
  /** The section as the user began to change it; absent for a new one. */
  was?: SectionText;
  /** The same as it was last seen, if the agent has written in it since. */
  shown?: Section;
  /** What the user has made of it; absent when it goes. */
  now?: SectionText;
  /** All sections as the user has seen them. */
  seen: readonly Section[];
};

/** The agent has written on in what the user wants to delete, and the user hasn't read that. */
export class SectionChangedError extends Error {
  override readonly name = "SectionChangedError";
}

/**
 * Where a section stands now. The agent may have moved it or written on in it: then it is the one that nobody has seen
 * so far under its title, or at its place.
 */
export function placeOf(was: Section, seen: readonly Section[], sections: readonly Section[]): number {
  const same = sections.findIndex((one) => isSameText(one, was));
  if (same >= 0) return same;
  const isNew = (one: Section | undefined) => one && !seen.some((known) => isSameText(known, one));
  const title = was.title?.trim();
  if (title) return sections.findIndex((one) => one.title?.trim() === title && isNew(one));
  const before = seen.findIndex((one) => isSameText(one, was));
  return isNew(sections[before]) && !sections[before]?.title?.trim() ? before : -1;
}

/**
 * The sections with one change of the user, whatever the agent has written meanwhile. The same list comes back when
 * there is nothing to do, also when the change has been made already.
 */
export function withChange(sections: readonly Section[], change: SectionChange): readonly Section[] {
  const { was, shown = was, now, seen } = change;
  const at = shown ? placeOf(shown, seen, sections) : -1;
  const there = sections[at];
  if (!now) {
    if (!there || !was) return sections;
    if (!isSameText(there, was)) throw new SectionChangedError();
    return sections.toSpliced(at, 1);
  }
  // Its answer was lost the first time.
  const isDone = sections.some((one) => isSameText(one, now)) && !seen.some((one) => isSameText(one, now));
  if (isDone && (!there || !shown || !isSameText(there, shown))) return sections;
  // What the agent has thrown away meanwhile comes back, because the user has just written in it.
  if (!there || !was) return [...sections, now];
  const theirs = textOf(there);
  const merged = {
    title: theirs.title === was.title ? now.title : now.title === was.title ? theirs.title : now.title,
    body: mergeTexts(was.body, now.body, theirs.body),
  };
  return isSameText(there, merged) ? sections : sections.with(at, { ...there, ...merged });
}
