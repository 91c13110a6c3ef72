import { openBrowser } from "../browser.ts";
import { flingThrough } from "../conversation/blank-frames.ts";
import { conversationPage } from "../conversation/open.ts";
import type { Row } from "../row.ts";

export default {
  name: "Such a conversation is thrown from end to start: a part is empty",
  unit: "ms",
  // No list can do better, whichever one it is compared with.
  goal: { value: 0 },
  rounds: 3,
  async prepare(scope) {
    const page = await conversationPage(scope, await openBrowser(scope), "ours.tsx");
    return { ours: () => flingThrough(page) };
  },
} satisfies Row;
