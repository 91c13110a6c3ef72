/** Puts something into the composer of this name. */
export type PutIntoComposer = (composer: string) => void;
type Take = (put: PutIntoComposer) => void;

let taker: Take | undefined;

/** Until the result is called, the page on show has a chat of its own, which gets what is chosen in the rail beside it. */
export function offerPageChat(take: Take): () => void {
  taker = take;
  return () => {
    if (taker === take) taker = undefined;
  };
}
export const chatOfPage = (): Take | undefined => taker;
