import { afterEach, expect, test } from "vitest";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import {
  clearAllKeptReclaimedTurns,
  keptReclaimedTurnForSnapshot,
  rememberKeptReclaimedTurn,
  settleKeptReclaimedTurn,
} from "./reclaimed-turns.ts";

const ask = (turnId: string): Message => ({ id: `q-${turnId}`, role: "user", content: "?", createdAt: "", turnId });
const reply = (turnId: string): Message => ({
  id: `a-${turnId}`,
  role: "agent",
  content: "",
  createdAt: "",
  turnId,
  agentStatus: "streaming",
  streamingContent: "High",
  activities: [
    { kind: "tool", id: "c1", callId: "c1", turnId, tool: { name: "look", status: "running", startedAt: 5 } },
  ],
});

afterEach(clearAllKeptReclaimedTurns);

test.each<[string, Message[], string | undefined, boolean]>([
  ["the page ends before it", [ask("t1")], undefined, true],
  ["the page has its question only", [ask("t1"), ask("t2")], undefined, true],
  ["the page has its answer", [ask("t2"), reply("t2")], undefined, false],
  ["the page goes on behind it", [ask("t2"), ask("t3")], undefined, false],
  ["a delta that begins behind it", [ask("t3")], undefined, false],
  ["it runs after all", [ask("t1")], "t2", false],
])("what the screen shows of a turn that ended unheard: %s", (_, page, activeTurn, isKept) => {
  rememberKeptReclaimedTurn("c", "t2");
  const existing = [ask("t1"), ask("t2"), reply("t2")];
  expect(keptReclaimedTurnForSnapshot("c", page, existing, activeTurn)).toBe(isKept ? "t2" : undefined);
});

test("it is closed as it stands", () => {
  rememberKeptReclaimedTurn("c", "t2", 9);
  const [, settled] = settleKeptReclaimedTurn("c", "t2", [ask("t2"), reply("t2")]);
  expect(settled).toMatchObject({
    agentStatus: "done",
    content: "High",
    activities: [{ tool: { status: "error", finishedAt: 9, durationMs: 4 } }],
  });
  expect(settled).not.toHaveProperty("streamingContent");
});
