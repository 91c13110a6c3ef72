type Layout = { get: (code: string) => string | undefined };
type Keyboard = { getLayoutMap?: () => Promise<Layout> };

let layout: Layout | undefined;

/**
 * Keys are known by their places, and those have American names: a German keyboard writes Z at "KeyY". Some browsers say what
 * this one writes.
 */
export async function learnKeyboard(
  { keyboard }: { keyboard?: Keyboard } = navigator as Navigator & { keyboard?: Keyboard },
): Promise<void> {
  layout = await keyboard?.getLayoutMap?.().catch(() => undefined);
}

const FOREIGN_LETTER = /^(?!\p{Script=Latin})\p{L}/u;

/**
 * What stands on the key, if it is a letter or a sign. A key with a Russian or Greek letter is called, and copies or pastes, as
 * the American one does.
 */
export function signOn(code: string): string | undefined {
  if (!/^(Key[A-Z]|Comma|Period)$/.test(code)) return undefined;
  const written = layout?.get(code);
  const own = written === undefined || FOREIGN_LETTER.test(written) ? undefined : written;
  return (own ?? { Comma: ",", Period: "." }[code] ?? code.slice(3)).toUpperCase();
}
