import { expect, test } from "vitest";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { skillsAndText, useSkillNames } from "./skill-names.ts";
import { useChatStore } from "./store.ts";

const names = new Map([["letters-in-short", "Letters in short"]]);

test.each([
  ["/letters-in-short Write to Anna", ["Letters in short"], "Write to Anna"],
  ["/letters-in-short", ["Letters in short"], ""],
  ["/tmp is full", [], "/tmp is full"],
  ["/letters-in-short/today is empty", [], "/letters-in-short/today is empty"],
])("what a message asks for: %s", (message, skills, text) => {
  expect(skillsAndText(message, names)).toEqual({ skills, text });
});

test("a chat that begins with a skill names it, unless the user has called it so", async () => {
  const title = "/letters-in-short Write to Anna";
  const { client } = await chatForTest({
    sessions: ["a", "b"].map((id) => ({ agent: "main", id: `morvane:u1:main:${id}`, title, turns: [] })),
  });
  await client.patchChatSession("main", "morvane:u1:main:b", { title });
  const { fetchSessions } = useChatStore.getState();
  const titles = () =>
    useChatStore
      .getState()
      .conversationsByAgent["main"]?.map((row) => row.title)
      .toSorted();
  await fetchSessions("main");
  await until(() => useSkillNames.getState().names.size > 0);
  const named = [title, "Letters in short · Write to Anna"];
  expect(titles()).toEqual(named);
  // The device goes on telling it in its own way.
  await fetchSessions("main");
  expect(titles()).toEqual(named);
});
