import { replyPage } from "../replies/stream.ts";
import type { Row } from "../row.ts";

/** Reading anew costs more with every piece, so a longer reply would only look better for ours. */
const LENGTH = 20_000;

export default {
  name: "A reply of 20 KB beside reading it all anew",
  unit: "ms",
  reference: "react-markdown",
  goal: { ratio: 0.5 },
  rounds: 2,
  isWarm: true,
  async prepare(scope) {
    const ours = await replyPage(scope, "replies/ours.tsx");
    const reactMarkdown = await replyPage(scope, "references/react-markdown.mjs");
    return {
      ours: async () => (await ours(LENGTH)).total,
      reference: async () => (await reactMarkdown(LENGTH)).total,
    };
  },
} satisfies Row;
