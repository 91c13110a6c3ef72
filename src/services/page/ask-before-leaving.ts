import { busySources } from "#src/utils/busy-sources.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";

let atWork = 0;

/** Who has signed out has ended it already. */
const ask = (event: Event) => tokenStorage.hasSession() && event.preventDefault();

/** For work that ends with the page. A browser then asks before it leaves; the application does so in its own way. */
export async function askBeforeLeaving<Result>(work: Promise<Result>): Promise<Result> {
  if (desktop()) return work;
  if (atWork++ === 0) addEventListener("beforeunload", ask);
  try {
    return await work;
  } finally {
    if (--atWork === 0) removeEventListener("beforeunload", ask);
  }
}

/** The same for what is asked about anew each time. The result ends that. */
export function askWhile(isAtStake: () => boolean): () => void {
  if (desktop()) return () => {};
  const look = (event: Event) => isAtStake() && ask(event);
  addEventListener("beforeunload", look);
  return () => removeEventListener("beforeunload", look);
}

/** What is on its way into the line to write in, which the first screen has. */
export const askAboutComposerUploads = (): void => void askWhile(() => busySources.anyBusy("composerUploads"));
