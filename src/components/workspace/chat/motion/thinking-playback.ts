/** A line of a thought, as far as it goes by now. */
export type Snippet = { key: string; text: string };

export type ThinkingPlayback = {
  /** The newest line received. */
  input: Snippet;
  displayed: Snippet;
  /** The next line, and the newest one behind it. */
  pending: readonly Snippet[];
  /** Until then the displayed line stays, in milliseconds. */
  deadline?: number;
  /** Which thought it is. */
  scope: string;
  /** The conditions under which the playback began. */
  environment: string;
  /** The whole thought. */
  sourceText?: string | undefined;
};

/** How long a line can be read before the next one takes its place. */
const HOLD_MS = 900;

const begun = (
  input: Snippet,
  scope: string,
  sourceText: string | undefined,
  environment: string,
  deadline?: number,
): ThinkingPlayback => ({
  input,
  displayed: input,
  pending: [],
  scope,
  sourceText,
  environment,
  ...(deadline !== undefined && { deadline }),
});

/** Whether the lines on screen and in the queue have nothing to do any more with what comes. */
export function invalidatesPlayback(
  current: ThinkingPlayback,
  input: Snippet,
  scope: string,
  sourceText: string | undefined,
  environment: string,
  enabled: boolean,
): boolean {
  const isReplaced =
    current.sourceText !== undefined && sourceText !== undefined && !sourceText.startsWith(current.sourceText);
  const lineShrank = input.key === current.input.key && !input.text.startsWith(current.input.text);
  return !enabled || scope !== current.scope || environment !== current.environment || isReplaced || lineShrank;
}

/** Lines come faster than they can be read: each waits its turn, and only the newest waits behind the next one. */
export function receive(
  current: ThinkingPlayback | undefined,
  input: Snippet,
  scope: string,
  sourceText: string | undefined,
  environment: string,
  enabled: boolean,
  now: number,
): ThinkingPlayback {
  const isHeld = (held: ThinkingPlayback) =>
    held.input.key === input.key && held.input.text === input.text && held.sourceText === sourceText;
  if (!current || invalidatesPlayback(current, input, scope, sourceText, environment, enabled)) {
    const rests = current && current.deadline === undefined && !current.pending.length;
    const isSame = rests && isHeld(current) && current.scope === scope && current.environment === environment;
    return isSame ? current : begun(input, scope, sourceText, environment, enabled ? now + HOLD_MS : undefined);
  }
  if (isHeld(current)) return current;
  const next = { ...current, input, sourceText };
  if (current.displayed.key === input.key) return { ...next, displayed: input };
  if (current.deadline === undefined && !current.pending.length)
    return begun(input, scope, sourceText, environment, now + HOLD_MS);
  const waiting = current.pending.findIndex(({ key }) => key === input.key);
  return {
    ...next,
    pending: waiting < 0 ? [...current.pending.slice(0, 1), input] : current.pending.with(waiting, input),
  };
}

/** The displayed line has had its time. */
export function promote(current: ThinkingPlayback, now: number): ThinkingPlayback {
  const { deadline: _, ...rest } = current;
  const [next, ...pending] = current.pending;
  return next ? { ...rest, displayed: next, pending, deadline: now + HOLD_MS } : rest;
}
