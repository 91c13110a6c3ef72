import { Scope } from "#shared/scope.ts";
import { waitAtMost } from "#shared/within-time.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { mergeTexts } from "#src/utils/merge-texts.ts";
import { pause } from "#src/utils/pause.ts";

/** A text that others write in, too, although only the whole of it can be written. */
export type SharedText = {
  read: () => Promise<string>;
  /** Answers what stands there then. */
  write: (text: string) => Promise<string>;
};

const MOST_WRITES = 5;
const LOOK_AGAIN_MS = 250;
const LAST_LOOK_MS = 2000;

/** Whether a text has what was written over `before`, whatever others have done to it since. */
function hasArrived(text: string, before: string, written: string): boolean {
  if (text === written) return true;
  const [lines, old, next] = [text, before, written].map((one) => one.split("\n")) as [string[], string[], string[]];
  const added = next.filter((line) => !old.includes(line));
  const gone = old.filter((line) => !next.includes(line));
  const isChange = added.length + gone.length > 0;
  return isChange && added.every((line) => lines.includes(line)) && !gone.some((line) => lines.includes(line));
}

/** Writes, and answers also all that could be read until the write had its answer. */
async function writeAndLook({ read, write }: SharedText, now: string, wanted: string) {
  const seen: string[] = [];
  const way = new Scope();
  const writing = settled(
    () => write(wanted),
    async () => {
      const found = await read();
      return hasArrived(found, now, wanted) ? found : undefined;
    },
  ).finally(() => way.end());
  const look = async () => {
    while (!way.ended) {
      await read().then(
        (text) => seen.push(text),
        () => {},
      );
      if (!way.ended) await Promise.race([pause(LOOK_AGAIN_MS), writing.catch(() => {})]);
    }
  };
  const looking = look();
  const written = await writing;
  // This look may have begun right before the write arrived.
  await waitAtMost(LAST_LOOK_MS, looking);
  return { written, seen };
}

/**
 * Makes one change, and answers the text as it is then. A write takes away what others have saved while it was on its way:
 * whatever was seen of that is put back.
 */
export async function changeTogether(text: SharedText, change: (now: string) => string): Promise<string> {
  let now = await text.read();
  let wanted = change(now);
  let refusal: unknown;
  const changeAgain = (found: string) => {
    try {
      return change(found);
    } catch (error) {
      refusal = error;
      return found;
    }
  };
  for (let writes = 0; writes < MOST_WRITES && wanted !== now; writes++) {
    const before = now;
    const { written, seen } = await writeAndLook(text, before, wanted);
    now = await text.read();
    // If nobody has written since it arrived, all that was different stood there before.
    const isOverwritten = (found: string) =>
      now === written ? found !== written : !hasArrived(found, before, written);
    const overwritten = seen.findLast(isOverwritten) ?? before;
    if (overwritten === before) wanted = now === written ? now : changeAgain(now);
    // Later ones only put something back, and the change itself is in all that was seen.
    else wanted = writes === 0 && now === written ? changeAgain(overwritten) : mergeTexts(before, overwritten, now);
  }
  if (refusal !== undefined) throw refusal;
  return now;
}
