/**
 * A message on its way still stands in the stored draft, so that neither a refusal nor a crash loses it. What the
 * composer shows is the draft without it.
 */
export function withLeaving(leaving: readonly string[], typed: string): string {
  return [...leaving, ...(typed ? [typed] : [])].join("\n");
}

/** Takes each text out once, wherever other writers have moved it. */
export function withoutLeaving(draft: string, leaving: readonly string[]): string {
  return leaving.reduce((rest, text) => {
    const at = `\n${rest}\n`.indexOf(`\n${text}\n`);
    if (at < 0) return rest;
    const [before, behind] = [rest.slice(0, Math.max(at - 1, 0)), rest.slice(at + text.length + 1)];
    return before && behind ? `${before}\n${behind}` : before || behind;
  }, draft);
}
