/** What a device is given at once. It may cut a longer list without a word, and a shorter one can be stopped sooner. */
export const PORTION = 1000;

type Portions = {
  size?: number;
  /** Asked before each portion. */
  isOver?: () => boolean;
};

/**
 * Sends a long choice in portions, one after another, and answers what was done and what is left. It ends with the first
 * that fails, or whose `send` answers false; how much of that one was done, nobody knows. It rejects when that is the first
 * of all: then there is nothing to tell but the failure.
 */
export async function inPortions<T>(
  chosen: readonly T[],
  send: (portion: readonly T[], done: number) => Promise<unknown>,
  { size = PORTION, isOver = () => false }: Portions = {},
): Promise<{ done: readonly T[]; left: readonly T[]; error?: unknown }> {
  let done = 0;
  const answer = () => ({ done: chosen.slice(0, done), left: chosen.slice(done) });
  while (done < chosen.length && !isOver()) {
    const portion = chosen.slice(done, done + size);
    try {
      if ((await send(portion, done)) === false) break;
    } catch (error) {
      if (done === 0) throw error;
      console.warn("[device-files] a long choice was done in part:", error);
      return { ...answer(), error };
    }
    done += portion.length;
  }
  return answer();
}
