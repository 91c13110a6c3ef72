/**
 * Captures what stands now (session, region, device, generation). The answer of slow work is used only
 * if the same still stands when it arrives; else it is dropped and the result is false.
 *
 *   const whenStill = whileStanding(currentStanding);
 *   const page = await client.history(session);
 *   whenStill(page, (page) => merge(session, page));
 */
export function whileStanding(current: () => unknown): <T>(result: T, use: (result: T) => void) => boolean {
  const then = current();
  return (result, use) => {
    if (!sameStanding(then, current())) return false;
    use(result);
    return true;
  };
}

/** Two plain records (or single values) that name the same situation. */
export function sameStanding(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== "object" || typeof b !== "object" || !a || !b) return false;
  const left = Object.entries(a);
  return (
    left.length === Object.keys(b).length &&
    left.every(([key, value]) => Object.is(value, (b as Record<string, unknown>)[key]))
  );
}
