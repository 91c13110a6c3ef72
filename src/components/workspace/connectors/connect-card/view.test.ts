import { expect, test } from "vitest";
import {
  type ConnectCardEvent,
  type ConnectCardInput,
  type ConnectCardLocalState,
  deriveConnectCardView,
  initialConnectCard,
  reduceConnectCardLocal,
} from "./view.ts";

const asked: ConnectCardInput = {
  kind: "connector",
  targets: ["mail", "files"],
  connected: new Set(),
  canStart: new Set(["mail", "files"]),
  deviceUsable: true,
  dismissed: false,
  platform: "desktop",
};
const start = (target: string, input = asked): ConnectCardEvent => ({ type: "start", target, reopenable: true, input });
const play = (...events: ConnectCardEvent[]): ConnectCardLocalState =>
  events.reduce(reduceConnectCardLocal, initialConnectCard);
const states = (local: ConnectCardLocalState, input = asked) =>
  deriveConnectCardView(local, input).rows.map(({ state, primary }) => `${state} ${primary?.disabled ?? "-"}`);
const settle = (attemptId: number, outcome: "done" | "expired" | "failed"): ConnectCardEvent => ({
  type: "settle",
  target: "mail",
  attemptId,
  outcome,
});

test("one service at a time is connected, and only the newest attempt counts", () => {
  const waiting = play(start("mail"));
  expect(states(waiting)).toEqual(["waiting -", "idle true"]);
  expect(deriveConnectCardView(waiting, asked).footer).toEqual({ label: "notNow", disabled: true });
  expect(reduceConnectCardLocal(waiting, start("files")).rejected).toBe(1);

  const again = reduceConnectCardLocal(waiting, { type: "reopen", target: "mail", input: asked });
  const late = reduceConnectCardLocal(again, settle(1, "done"));
  expect([late.rejected, ...states(late)]).toEqual([1, "waiting -", "idle true"]);
  const over = reduceConnectCardLocal(late, settle(2, "expired"));
  expect(states(over)).toEqual(["expired false", "idle false"]);
  expect(deriveConnectCardView(over, asked).rows[0]?.primary?.label).toBe("retry");
  expect(reduceConnectCardLocal(over, settle(2, "failed"))).toEqual({ ...over, rejected: 2 });
});

test("what is connected elsewhere ends the wait for it, and frees the others", () => {
  const input = { ...asked, connected: new Set(["mail"]) };
  expect(states(play(start("mail")), input)).toEqual(["connected -", "idle false"]);
});

test.each<[what: string, change: Partial<ConnectCardInput>, shown: object]>([
  ["no targets", { targets: [] }, { hidden: true }],
  [
    "put away with one connected",
    { dismissed: true, connected: new Set(["mail"]) },
    { summary: true, layout: "horizontal" },
  ],
  ["put away with none", { dismissed: true }, { hidden: true, rows: [] }],
  ["all connected", { connected: new Set(asked.targets) }, { summary: true, footer: undefined }],
  ["the device away", { deviceUsable: false }, { blocked: true }],
  ["more than fit", { targets: ["a", "b", "c", "d", "e"] }, { more: 5 }],
])("%s", (_, change, shown) => {
  expect(deriveConnectCardView(initialConnectCard, { ...asked, ...change })).toMatchObject(shown);
});

test("a service whose accounts are all switched off is never connected once more", () => {
  const input = { ...asked, canStart: new Set<string>() };
  expect(play(start("mail", input)).rejected).toBe(1);
  expect(deriveConnectCardView(initialConnectCard, input).rows[0]?.primary?.action).toBe("navigate");
});
