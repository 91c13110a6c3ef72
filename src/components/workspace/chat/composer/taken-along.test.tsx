import { beforeEach, expect, onTestFinished, test } from "vitest";
import { syncDraftScope, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { composerSkills } from "./capabilities/use-composer-skills.ts";
import { takeMode } from "./modes.ts";
import "./taken-along.ts";

const CHAT = "morvane:u1:main:a";
let deviceSn = "";

/** A message that is to be planned waits in a chat. */
beforeEach(async () => {
  const { device } = await chatForTest();
  onTestFinished(() => useDraftStore.getState().clearAll());
  syncDraftScope();
  deviceSn = device.sn;
  const message = { id: "m", role: "user", content: "Move house", createdAt: "", userStatus: "queued" } as const;
  useChatStore.setState({
    messagesByConv: { [CHAT]: [{ ...message, responseMode: "plan" }] },
    messageQueue: { [CHAT]: ["m"] },
  });
});

test("what is to be planned is so also where it goes on: out of a chat that is gone, and with another agent", () => {
  const [next = "", cook = ""] = ["main", "cook"].map((agentId) => newAgentDraftKey("u1", deviceSn, agentId));
  composerSkills.choose(CHAT, { slug: "maps", name: "Maps" });
  const { takeUnsentAlong } = useChatStore.getState();
  takeUnsentAlong(CHAT);
  takeUnsentAlong(next, { agentId: "cook", isAsked: true });
  const skillsOf = (composer: string) =>
    useDraftStore.getState().skillsByConv[composer]?.skills.map(({ slug }) => slug);
  expect([CHAT, next, cook].map((composer) => [takeMode(composer), skillsOf(composer)])).toEqual([
    [undefined, undefined],
    [undefined, ["maps"]],
    ["plan", undefined],
  ]);
});

test("what is to be planned is so also once its user has taken it back to change it", () => {
  useChatStore.getState().cancelQueuedMessage(CHAT, "m", { edit: true });
  expect(takeMode(CHAT)).toBe("plan");
});
