/** Works through all of them in their order, so many at the same time. Once one has failed, no other begins. */
export async function severalAtOnce<Item>(
  items: readonly Item[],
  most: number,
  work: (item: Item, at: number) => Promise<unknown>,
): Promise<void> {
  // Unlike an array, a generator is closed for everyone by a loop that fails.
  const waiting = (function* () {
    yield* items.entries();
  })();
  const workOn = async () => {
    for (const [at, item] of waiting) await work(item, at);
  };
  await Promise.all(Array.from({ length: most }, workOn));
}
