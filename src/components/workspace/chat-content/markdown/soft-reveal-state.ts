import { beginsAnew, charactersOf } from "#src/utils/characters.ts";

/** Which part of a growing text fades in, and which stands. The parts together are always the whole text. */
export type RevealFragment = { id: number; text: string; active: boolean };
export type SoftRevealState = {
  text: string;
  /** Whose text it is; another owner begins anew. */
  scope: string;
  structure: string;
  /** What surrounds the text; a change ends what runs. */
  environment: unknown;
  enabled: boolean;
  /** Stands without animation: the text as it was in the beginning, and what has finished since. */
  prefix: string;
  fragments: RevealFragment[];
  /** What came once too much was running. */
  overflow: string;
  nextId: number;
};

export const MAX_FRAGMENTS = 32;

/** Whether the text only gained whole characters: half a flag or an accent would change what stands already. */
export function isGraphemeAppend(previous: string, text: string): boolean {
  if (!text.startsWith(previous)) return false;
  const boundary = previous.length;
  if (!boundary || boundary === text.length || beginsAnew(text.slice(boundary))) return true;
  const from = Math.max(0, boundary - 16);
  const around = charactersOf(text.slice(from, boundary + 16)).containing(boundary - from);
  return around === undefined || around.index === boundary - from;
}

export function nextText(
  previous: SoftRevealState | undefined,
  text: string,
  scope: string,
  structure: string,
  enabled: boolean,
  environment: unknown,
): SoftRevealState {
  const now = { text, scope, structure, enabled, environment };
  if (!previous || previous.scope !== scope || !isGraphemeAppend(previous.text, text)) {
    return { ...now, prefix: text, fragments: [], overflow: "", nextId: previous?.nextId ?? 0 };
  }
  const sameSurroundings = previous.environment === environment && previous.structure === structure;
  if (sameSurroundings && previous.text === text && previous.enabled === enabled) return previous;

  const goesOn = enabled && sameSurroundings;
  const fragments = goesOn
    ? previous.fragments
    : previous.fragments.map((fragment) => ({ ...fragment, active: false }));
  const suffix = text.slice(previous.text.length);
  const { prefix, overflow, nextId } = previous;
  if (suffix && goesOn && previous.enabled && !overflow && fragments.length < MAX_FRAGMENTS) {
    const fragment = { id: nextId, text: suffix, active: true };
    return { ...now, prefix, fragments: [...fragments, fragment], overflow, nextId: nextId + 1 };
  }
  return { ...now, prefix, fragments, overflow: overflow + suffix, nextId };
}

/** The state without the fragments that have finished; they stand from now on. */
export function withoutFinished(state: SoftRevealState, finished: number): SoftRevealState {
  const end = state.fragments.findIndex(({ id }) => id > finished);
  const count = end < 0 ? state.fragments.length : end;
  const done = state.fragments.slice(0, count).map(({ text }) => text);
  return { ...state, prefix: state.prefix + done.join(""), fragments: state.fragments.slice(count) };
}

/** The state after a moment without new words. */
export function withPause(state: SoftRevealState): SoftRevealState {
  const { fragments, nextId } = state;
  return { ...state, fragments: [...fragments, { id: nextId, text: "", active: true }], nextId: nextId + 1 };
}
