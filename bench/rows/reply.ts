import { replyPage } from "../replies/stream.ts";
import type { Row } from "../row.ts";

export default {
  name: "A reply of 60 KB streams in pieces of 100 characters",
  unit: "ms",
  reference: "streamdown",
  goal: { ratio: 0.8 },
  rounds: 2,
  isWarm: true,
  async prepare(scope) {
    const ours = await replyPage(scope, "replies/ours.tsx");
    const streamdown = await replyPage(scope, "references/streamdown.mjs");
    return { ours: async () => (await ours()).total, reference: async () => (await streamdown()).total };
  },
} satisfies Row;
