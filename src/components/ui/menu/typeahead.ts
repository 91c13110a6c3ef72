const PAUSE_MS = 700;

/** Finds the row whose text begins with what was typed; a pause starts a new search. */
export function typeahead() {
  let typed = "";
  let last = 0;
  return (key: string, index: number, texts: readonly string[]): number | null => {
    // What was found is chosen, and the next letter begins anew.
    if (key === "Enter") typed = "";
    if (key.length !== 1 || (key === " " && !typed)) return null;
    typed = Date.now() - last > PAUSE_MS ? key : typed + key;
    last = Date.now();
    // The same letter again and again walks through all rows that begin with it.
    const wanted = typed === key.repeat(typed.length) ? key : typed;
    const from = wanted.length === 1 ? index + 1 : Math.max(index, 0);
    const order = texts.map((_, step) => (from + step) % texts.length);
    return order.find((row) => texts[row]!.trim().toLowerCase().startsWith(wanted.toLowerCase())) ?? null;
  };
}
