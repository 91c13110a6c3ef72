import { afterEach, expect, test } from "vitest";
import type { Step } from "#sim/device/scenario/steps.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { ClientModel } from "#test/timeline/client-model.ts";
import { shown, timeless } from "#test/timeline/shown.ts";

const SESSION = "morvane:u1:main:s1";
const steps: Step[] = [
  { think: "Look it up." },
  { say: "High tide is at 14:10 and low tide at 20:25. ", holdAfter: 6, hold: "mid" },
  { tool: "web_search", args: { q: "tides" }, result: "3 hits" },
  { say: "The next spring tide is on Sunday." },
];
let home: TestClient;
afterEach(() => home.close());

test.each([true, false])(
  "an answer cut in the middle is whole after a reload (stored while it runs: %s)",
  async (storesWhileRunning) => {
    const sessions = [{ agent: "main", id: SESSION }];
    home = await TestClient.start({
      scenario: { name: "test", device: { storesWhileRunning }, sessions, turns: [{ steps }] },
    });
    const history = async () => {
      const answer = await home.ask("GET", `/api/v1/chat/agents/main/sessions/${encodeURIComponent(SESSION)}/history`);
      return { kind: "tail", value: answer.data as Record<string, unknown> } as const;
    };
    const chat = home.open("chat", { session_id: SESSION });
    await chat.send("chat.send", { turn_id: "turn-1", content: "tides", client_msg_id: "m-1" });
    await home.world.holds.held("mid");
    home.device.drop({ how: "cut" });

    const page = new ClientModel();
    const late = await history();
    const again = home.open("chat", { session_id: SESSION });
    await again.send("chat.resume", { agent_id: "main", epoch: 1, session_id: SESSION });
    await again.until("turn.resume.ack");
    home.world.holds.release("mid");
    await again.until("turn.end");
    for (const [at, frame] of again.frames.entries()) {
      if (at === 12) page.load(late);
      if (frame.turn_id) page.take(frame, false);
    }

    const stored = new ClientModel();
    stored.load(await history());
    expect(timeless(shown(page.messages))).toEqual(timeless(shown(stored.messages)));
  },
);
