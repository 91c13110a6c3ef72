// A worker has no origin to name.
/* oxlint-disable unicorn/require-post-message-target-origin */
import { InTurn } from "#shared/in-turn.ts";

/** A little more than the strip shows, also on a fine screen and of a picture that is wide or tall. */
const WIDTH = 160;

/** One after the other: each needs some fifty megabytes while it is made smaller. */
const line = new InTurn();

self.addEventListener("message", ({ data: { id, file } }: MessageEvent<{ id: number; file: File }>) => {
  const answer = async () => {
    try {
      const picture = await createImageBitmap(file, { resizeWidth: WIDTH, resizeQuality: "medium" });
      self.postMessage({ id, picture }, { transfer: [picture] });
    } catch {
      self.postMessage({ id });
    }
  };
  void line.run("", answer);
});
