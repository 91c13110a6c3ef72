import { count, filledText, flag, list, optional, record, text, wordOf } from "#shared/readers.ts";
import { type Row, reference, timeOf } from "../row.ts";

const conversations = Array.from({ length: 20_000 }, (_, at) => ({
  id: `conversation-${at}`,
  title: at % 3 ? `About ${at}` : undefined,
  state: at % 2 ? "idle" : "working",
  messages: at,
  pinned: at % 7 === 0,
  members: [{ name: "Ada" }, { name: "Grace" }],
}));

export default {
  name: "Reading 20,000 conversations from outside",
  unit: "ms",
  reference: "zod",
  goal: { ratio: 1.5 },
  rounds: 15,
  async prepare() {
    const ours = list(
      record({
        id: filledText(512),
        title: optional(text(200)),
        state: wordOf("idle", "working"),
        messages: count,
        pinned: flag,
        members: list(record({ name: text(100) })),
      }),
      20_000,
    );
    const theirs = await reference<(rows: unknown) => unknown>("outside-data.mjs");
    return { ours: () => timeOf(() => ours(conversations)), reference: () => timeOf(() => theirs(conversations)) };
  },
} satisfies Row;
