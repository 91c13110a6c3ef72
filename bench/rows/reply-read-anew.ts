import { openBrowser } from "../browser.ts";
import { serveReplies, streamReply } from "../replies/stream.ts";
import type { Row } from "../row.ts";

export default {
  name: "Such a reply beside a renderer that reads it all anew",
  unit: "ms",
  reference: "react-markdown",
  goal: { ratio: 0.5 },
  rounds: 1,
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const ours = await serveReplies(scope, "replies/ours.tsx");
    const reactMarkdown = await serveReplies(scope, "references/react-markdown.mjs");
    return {
      ours: async () => (await streamReply(browser, ours)).total,
      reference: async () => (await streamReply(browser, reactMarkdown)).total,
    };
  },
} satisfies Row;
