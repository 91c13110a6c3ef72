import { afterEach, expect, onTestFinished, test } from "vitest";
import "../chat/all-flows.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { fillStorage } from "#test/support/full-storage.ts";
import type { DeviceFault } from "#sim/device/faults.ts";
import type { GuideTrait } from "#sim/device/guide.ts";
import { randomFrom } from "#test/support/random.ts";
import { chatFlows } from "../chat/flows.ts";
import { until } from "#test/support/until.ts";
import { useChatStore } from "../chat/store.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { handOver, isHandoverOwed, oweHandover } from "./handover.ts";
import { namesIn, nicknameFrom, withNames } from "./names.ts";
import type { GuideReply } from "./reply.ts";
import { GuideTalk } from "./talk.ts";

// Messages on their way, and the sockets under them, end with their test.
afterEach(() => useChatStore.getState().scrub());

async function talkWith(trait: GuideTrait, name = "Robin") {
  const page = await connectedPage((device) => Object.assign(device.guide, { isNew: true, trait }));
  onTestFinished(chatFlows.startBackgroundLines());
  onTestFinished(chatFlows.sendQueuesOnConnection());
  const talk = new GuideTalk(page.device.sn, name);
  const known = () => page.device.guide.session?.profile;
  return { ...page, talk, known };
}

test.each<[trait: GuideTrait, name: string, answers: string[], userName: string]>([
  ["talks", "Robin", ["A full house", "Dinners"], "Robin"],
  ["talks", "robin@example.com", ["A full house", "Dinners"], ""],
  ["by turns", "Robin", ["A full house", "Dinners"], "Robin"],
  ["by turns", "13800000000", ["A full house", "Dinners"], ""],
])("a device that %s asks somebody called %s two questions", async (trait, name, answers, userName) => {
  const { talk, known } = await talkWith(trait, name);
  let reply = await talk.open();
  const steps = [reply.step];
  for (const answer of answers) {
    reply = await talk.answer(answer);
    steps.push(reply.step);
  }
  expect(steps).toEqual(["occupation", "workFocus", "done"]);
  expect(known()).toEqual({ userName, assistantName: "Tolv", occupation: "A full house", workFocus: "Dinners" });
  expect(await talk.complete()).toBe("completed");
});

test.each([
  ["main", "Tolv"],
  ["Household Helper", "Household Helper"],
  ["Wren <3", "Tolv"],
])("an assistant that its device knows as %s introduces itself as %s", async (name, introduced) => {
  for (const trait of ["talks", "by turns"] as const) {
    const { talk, known } = await talkWith(trait);
    await getCurrentLocalServerClient()?.updateAgent("main", { name });
    expect((await talk.open()).prompt).toContain(introduced);
    expect(known()).toMatchObject({ userName: "Robin", assistantName: introduced });
  }
});

test("an older device leaves the names to the client, which has it keep them", async () => {
  const { talk, device } = await talkWith("asks two");
  const steps = [(await talk.open()).step];
  for (const answer of ["Call me Robin!", "Wren", "A full house", "Dinners"])
    steps.push((await talk.answer(answer)).step);
  expect(steps).toEqual(["userName", "assistantName", "occupation", "workFocus", "done"]);
  expect(device.guide.session?.context).toMatchObject({
    confirmedFacts: ["User name: Robin", "Assistant name: Wren"],
  });
  const again = new GuideTalk(device.sn, "");
  expect(await again.open()).toMatchObject({ step: "done" });
});

test.each([
  ["call me Kate!", "occupation", "Kate", ""],
  ["I'm not Anna, I'm Anne", "occupation", "Anne", ""],
  ["我叫小明", "occupation", "小明", ""],
  ["你叫什么？", "occupation", "Robin", ""],
  ["rather not", "done", "Robin", ""],
  ["lieber nicht", "done", "Robin", ""],
  ["hm", "occupation", "Robin", ""],
  ["I'm a teacher", "workFocus", "Robin", "I'm a teacher"],
])(
  "who is asked what keeps them busy and says %s, with a model and without one",
  async (said, step, userName, occupation) => {
    for (const isAway of [false, true]) {
      const { talk, home, known } = await talkWith("talks");
      const { prompt } = await talk.open();
      if (isAway) home.clouds.Global.fail("POST /ai/v1/chat/completions", "reset");
      const next = await talk.hear(said);
      expect([next.step, known()]).toEqual([step, { userName, assistantName: "Tolv", occupation, workFocus: "" }]);
      // Something has come of it.
      expect(next.prompt).not.toBe(prompt);
    }
  },
);

test.each([
  [["A full house", "I’d rather not say"], "Thank you. I’ll keep this in mind:\nA full house."],
  [["家里的事", "I’d rather not say"], "Thank you. I’ll keep this in mind:\n家里的事。"],
  [["I’d rather not say", "I’d rather not say"], "Thank you.\nI know enough to begin."],
])("whoever answers %j hears no proposal at the end", async (answers, closing) => {
  const { talk } = await talkWith("talks");
  let reply = await talk.open();
  for (const answer of answers) reply = await talk.answer(answer);
  expect([reply.step, reply.prompt]).toEqual(["done", closing]);
});

test("a name that comes late is taken up before the question goes on", async () => {
  const { talk, known } = await talkWith("talks");
  await talk.open();
  await talk.hear("The new house");
  const { prompt } = await talk.hear("Call me Kate, please");
  await talk.hear("I'll call you Wren");
  expect(prompt.split("\n")[0]).toBe("Good to meet you, Kate.");
  expect(known()).toMatchObject({ userName: "Kate", assistantName: "Wren", workFocus: "" });
});

test("an answer that the device refuses leads to an easier question", async () => {
  const { talk, device, known } = await talkWith("talks");
  await talk.open();
  device.fail(`POST /api/v1/onboarding/sessions/${talk.id}/realtime-updates`, { status: 400 });
  expect(await talk.hear("The new house")).toMatchObject({
    step: "occupation",
    prompt: "What did you spend most of yesterday on?",
  });
  await talk.hear("The new house");
  expect(known()).toMatchObject({ occupation: "The new house" });
});

test("of two windows each answers the question that it shows", async () => {
  const { talk, device, known } = await talkWith("talks");
  await talk.open();
  const other = new GuideTalk(device.sn, "Robin");
  await other.open();
  await talk.hear("The new house");
  expect(await other.hear("A lot of work")).toMatchObject({ step: "workFocus" });
  expect(known()).toMatchObject({ occupation: "A lot of work", workFocus: "" });
});

test("a device that has lost the talk goes on with what was said", async () => {
  const { talk, device, known } = await talkWith("talks");
  await talk.open();
  await talk.answer("Letters");
  device.guide.session = undefined;
  expect(await talk.say(() => talk.answer("Dinners"))).toMatchObject({ step: "done" });
  const said = { userName: "Robin", assistantName: "Tolv", occupation: "Letters" };
  expect(known()).toEqual({ ...said, workFocus: "Dinners" });
});

test("a talk that was broken off goes on after a reload, also with a device that has lost it", async () => {
  const { talk, device, known } = await talkWith("talks");
  await talk.open();
  await talk.answer("Letters");
  device.guide.session = undefined;
  expect(await new GuideTalk(device.sn, "Robin").open()).toMatchObject({ step: "workFocus" });
  expect(known()).toMatchObject({ userName: "Robin", occupation: "Letters", workFocus: "" });
});

test("an answer whose receipt got lost is heard once", async () => {
  const { talk, device, known } = await talkWith("talks");
  const { step } = await talk.open();
  expect(step).toBe("occupation");
  device.fail(`POST /api/v1/onboarding/sessions/${talk.id}/turns`, "lost-answer");
  await expect(talk.answer("Letters")).rejects.toThrow();
  expect(await talk.answer("Letters")).toMatchObject({ step: "workFocus" });
  expect(known()).toMatchObject({ occupation: "Letters", workFocus: "" });
});

test("what an ended talk owes outlasts a device that is away, and greets once", async () => {
  const { talk, device } = await talkWith("talks");
  await talk.open();
  await talk.answer("A full house");
  await talk.answer("Dinners");
  device.fail(`POST /api/v1/onboarding/sessions/${talk.id}/complete`, "reset");
  oweHandover(device.sn, talk.id);
  expect(await handOver()).toBeUndefined();
  expect(isHandoverOwed(device.sn)).toBe(true);
  const [one, other] = await Promise.all([handOver(), handOver()]);
  expect(one).toBeTypeOf("string");
  expect(other).toBe(one);
  expect(isHandoverOwed(device.sn)).toBe(false);
  expect(device.guide.session?.completed).toBe(true);
});

test.each(["", " with a full storage"])("a talk that is skipped%s ends with what was said until then", async (room) => {
  const { talk, device, known } = await talkWith("talks");
  if (room) onTestFinished(fillStorage());
  await talk.open();
  await talk.answer("A full house");
  oweHandover(device.sn, undefined);
  await handOver();
  expect(device.guide.session?.completed).toBe(true);
  expect(known()).toMatchObject({ occupation: "A full house" });
  expect(isHandoverOwed(device.sn)).toBe(false);
});

test.each(Array.from({ length: 12 }, (_, at) => at + 1))(
  "whatever fails on the way, each answer is heard once and one chat begins (%i)",
  async (seed) => {
    const random = randomFrom(seed);
    const { talk, device, home, known } = await talkWith(random(2) === 0 ? "talks" : "by turns");
    const faults: DeviceFault[] = ["reset", "lost-answer", { status: 500 }, { status: 503 }];
    const disturb = () => {
      const id = device.guide.session?.id;
      const calls = ["", `/${id}/turns`, `/${id}/realtime-updates`, `/${id}/complete`].map(
        (path) => `/api/v1/onboarding/sessions${path}`,
      );
      const call = [...calls, "/api/v1/chat/agents/main/sessions"][random(5)];
      const fault = faults[random(faults.length)];
      if (fault && random(3) > 0) device.fail(`POST ${call}`, fault);
    };
    const answers: Partial<Record<string, string>> = { occupation: "A full house", workFocus: "Dinners" };
    let reply: GuideReply | undefined;
    for (let tries = 0; reply?.step !== "done" && tries < 200; tries++) {
      disturb();
      const next = reply ? talk.answer(answers[reply.step] ?? "") : talk.open();
      reply = await next.catch(() => reply);
    }
    expect(known()).toEqual({
      userName: "Robin",
      assistantName: "Tolv",
      occupation: "A full house",
      workFocus: "Dinners",
    });
    oweHandover(device.sn, talk.id);
    for (let tries = 0; isHandoverOwed(device.sn) && tries < 200; tries++) {
      disturb();
      await handOver();
    }
    expect(device.guide.session?.completed).toBe(true);
    const greetings = () => home.world.journal.entries.filter(({ frame }) => frame?.type === "chat.send");
    await until(() => greetings().length > 0);
    expect(greetings()).toHaveLength(1);
  },
);

test("names stand last among eight facts, and a name that is kept back isn't asked for again", () => {
  const confirmedFacts = Array.from({ length: 8 }, (_, at) => `fact ${at}`);
  const context = { confirmedFacts, connectorEvidence: [], inferences: [], openQuestions: [] };
  const named = withNames(context, { userName: "Robin", assistantName: "Wren" });
  expect(named.confirmedFacts).toEqual([...confirmedFacts.slice(2), "User name: Robin", "Assistant name: Wren"]);
  expect(namesIn(withNames(named, { isUserNameDeferred: true }))).toEqual({ isUserNameDeferred: true });
  expect([
    nicknameFrom("a@b"),
    nicknameFrom("user 1234"),
    nicknameFrom(" Robin "),
    nicknameFrom("x".repeat(13)),
  ]).toEqual([undefined, undefined, "Robin", undefined]);
});
