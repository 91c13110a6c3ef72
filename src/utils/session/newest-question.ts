/** Questions of one kind, of which only the newest counts. */
export type NewestQuestion = {
  /**
   * Asks the next one. Its condition holds until another is asked; give it to `standingNow` or `ownLife`, or look at it
   * after each wait.
   */
  readonly ask: <Answer>(question: (isNewest: () => boolean) => Promise<Answer>) => Promise<Answer>;
  /** For what isn't a question itself: the same condition, as of now. */
  readonly still: () => () => boolean;
  /** Nobody wants an answer any more. */
  readonly drop: () => void;
};

/**
 * Only the newest question counts. `onBusy` hears whether one is under way.
 *
 *   const [search] = useState(() => newestQuestion(setBusy));
 *   const find = (words: string) =>
 *     search.ask(async (isNewest) => {
 *       const { take } = standingNow(isNewest);
 *       take(await searchFor(words), setFound);
 *     });
 */
export function newestQuestion(onBusy?: (isBusy: boolean) => void): NewestQuestion {
  let newest = 0;
  let isBusy = false;
  const tell = (now: boolean) => {
    if (now === isBusy) return;
    isBusy = now;
    onBusy?.(now);
  };
  const still = () => {
    const own = newest;
    return () => own === newest;
  };
  return {
    ask: async (question) => {
      newest += 1;
      const isNewest = still();
      tell(true);
      try {
        return await question(isNewest);
      } finally {
        if (isNewest()) tell(false);
      }
    },
    still,
    drop: () => {
      newest += 1;
      tell(false);
    },
  };
}
