type Orientation = "horizontal" | "vertical";

/** Where an arrow key, Home or End leads in a row of items, of which some can be disabled; null for any other key. */
export function getNextEnabledIndex(
  key: string,
  currentIndex: number,
  disabled: readonly boolean[],
  orientation: Orientation = "horizontal",
): number | null {
  const enabled = disabled.flatMap((off, index) => (off ? [] : [index]));
  const [previous, next] = orientation === "horizontal" ? ["ArrowLeft", "ArrowRight"] : ["ArrowUp", "ArrowDown"];
  const place = enabled.indexOf(currentIndex);
  if (key === "Home" || (key === next && place < 0)) return enabled[0] ?? null;
  if (key === "End" || (key === previous && place < 0)) return enabled.at(-1) ?? null;
  if (key === previous) return enabled.at(place - 1) ?? null;
  if (key === next) return enabled[(place + 1) % enabled.length] ?? null;
  return null;
}
