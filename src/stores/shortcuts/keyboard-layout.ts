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

/** What stands on the key, if it is a letter or a sign. */
export function signOn(code: string): string | undefined {
  if (!/^(Key[A-Z]|Comma|Period)$/.test(code)) return undefined;
  return (layout?.get(code) ?? { Comma: ",", Period: "." }[code] ?? code.slice(3)).toUpperCase();
}
