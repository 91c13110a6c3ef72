import { openBrowser } from "../browser.ts";
import { serveReplies, streamReply } from "../replies/stream.ts";
import type { Row } from "../row.ts";

export default {
  name: "A reply of 60 KB streams in pieces of 100 characters",
  unit: "ms",
  reference: "streamdown",
  goal: { ratio: 0.8 },
  rounds: 3,
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const ours = await serveReplies(scope, "replies/ours.tsx");
    const streamdown = await serveReplies(scope, "references/streamdown.mjs");
    return {
      ours: async () => (await streamReply(browser, ours)).total,
      reference: async () => (await streamReply(browser, streamdown)).total,
    };
  },
} satisfies Row;
