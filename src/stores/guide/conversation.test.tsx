import { expect, test } from "vitest";
import { randomFrom } from "#test/support/random.ts";
import type { Heard } from "#test/support/sound-card.ts";
import { talkAloud } from "#test/support/talk-aloud.ts";
import { until } from "#test/support/until.ts";
import { pause } from "#src/utils/pause.ts";

test("somebody who answers aloud is heard, and the microphone is open only while they speak", async () => {
  const { card, talk, voice, said, known, step, answerAloud, saves } = await talkAloud();
  await talk.open();
  await until(() => said().includes("What keeps you busy these days?"));
  const before = saves().length;
  await answerAloud();
  await until(() => step() === "workFocus");
  expect(known()).toMatchObject({ occupation: "The family", workFocus: "" });
  expect(card.open).toBe(0);
  await until(() => said().includes("What can I take off your hands first?"));
  await answerAloud();
  await until(() => step() === "done");
  expect(known()).toMatchObject({ occupation: "The family", workFocus: "Plan the dinners" });
  expect(saves().length - before).toBe(2);
  talk.end();
  await until(() => voice.open === 0);
});

test.each([
  "Lovely! Just press the button below to get started.",
  "Schön, dann sehen wir uns gleich in deinem Arbeitsbereich.",
])("who types one answer and says the next is understood, also by a voice that only says: %s", async (leave) => {
  const { talk, voice, said, known, step, answerAloud } = await talkAloud();
  voice.trouble.closesWith = leave;
  await talk.open();
  await until(() => said().includes("What keeps you busy these days?"));
  await until(() => !talk.voice.store.getState().isSpeaking);
  await talk.answer("The garden");
  await until(() => said().includes("What can I take off your hands first?"));
  await answerAloud();
  await until(() => step() === "done");
  expect(known()).toMatchObject({ occupation: "The garden", workFocus: "Plan the dinners" });
});

test("a question that breaks off with its line is asked once more", async () => {
  const { talk, voice, said } = await talkAloud();
  voice.trouble.dropsAfter = 7000;
  await talk.open();
  await until(() => said().includes("What keeps you busy these days?"));
  expect([voice.trouble.dropsAfter, voice.sessions.length]).toEqual([undefined, 2]);
});

test("the first sentence is heard before the last one is made", async () => {
  const { talk, voice, card } = await talkAloud();
  const { speak } = voice.trouble;
  voice.trouble.speak = async (words) => {
    if (words.includes("What keeps")) await until(() => card.heard.length > 0);
    return speak(words);
  };
  await talk.open();
  await until(() => card.heard.length > 2);
});

test.each([
  ["refuses three times", { refusals: 3 }],
  ["never answers", { isSilent: true }],
])("where the cloud %s, what was said is written down for the user", async (_, trouble) => {
  const { card, talk, kept, voice, listen } = await talkAloud(200);
  Object.assign(voice.trouble, trouble);
  await talk.open();
  await listen();
  card.hear(1, true);
  talk.voice.commit();
  await until(() => kept.length > 0);
  expect(kept).toEqual(["Put milk on the shopping list."]);
  expect(card.open).toBe(0);
});

test("a microphone that is unplugged ends the answer, and says so when nothing was said yet", async () => {
  const { card, talk, step, listen } = await talkAloud();
  await talk.open();
  await listen();
  card.unplug();
  const { status, trouble } = talk.voice.store.getState();
  expect([status, trouble, card.open]).toEqual(["idle", "failed", 0]);
  await listen();
  card.hear(1, true);
  card.unplug();
  await until(() => step() === "workFocus");
});

test("who types instead of speaking closes the microphone, unless something was said", async () => {
  const { card, talk, listen } = await talkAloud();
  await talk.open();
  await listen();
  card.hear(1, false);
  talk.voice.giveWay();
  expect([talk.voice.store.getState().status, card.open]).toEqual(["idle", 0]);
  await listen();
  card.hear(0.5, true);
  talk.voice.giveWay();
  expect([talk.voice.store.getState().status, card.open]).toEqual(["recording", 1]);
});

test("whoever holds the button may think in between", async () => {
  const { card, talk, voice, step, listen } = await talkAloud();
  await talk.open();
  await listen();
  talk.voice.hold();
  for (let times = 0; times < 3; times++) {
    card.hear(0.5, true);
    card.hear(2, false);
  }
  const heard = () => voice.sessions.at(-1)?.heard.length ?? 0;
  await until(() => heard() >= 60);
  await pause(100);
  expect([talk.voice.store.getState().status, heard()]).toEqual(["recording", 60]);
  talk.voice.commit();
  await until(() => step() === "workFocus");
});

test("what a model saves without being told doesn't count, and what was said does", async () => {
  const { talk, voice, known, step, answerAloud } = await talkAloud();
  voice.trouble.savesNonsense = true;
  await talk.open();
  await answerAloud();
  await until(() => step() === "workFocus");
  expect(known()).toMatchObject({ occupation: "The family", workFocus: "" });
});

test("a line that dies while somebody speaks loses no word", async () => {
  const { card, talk, voice, step, listen } = await talkAloud();
  await talk.open();
  voice.trouble.dropsAfter = 20_000;
  await listen();
  card.hear(2, true);
  await until(() => voice.trouble.dropsAfter === undefined);
  card.hear(1, false);
  await until(() => step() === "workFocus");
  const bytes = Buffer.concat(voice.sessions.at(-1)!.heard).length;
  expect(bytes / 32_000).toBeGreaterThan(2.8);
});

const overlaps = (heard: readonly Heard[]) =>
  heard
    .filter(({ from, to }) => to > from)
    .toSorted((a, b) => a.from - b.from)
    .some((one, at, all) => at > 0 && one.from < all[at - 1]!.to - 0.001);

test.each(Array.from({ length: 10 }, (_, at) => at + 1))(
  "whoever cuts in, twice or too early, over whatever line: one voice speaks, and each answer counts once (%i)",
  async (seed) => {
    const random = randomFrom(seed);
    const { card, talk, voice, known, step, answerAloud, saves } = await talkAloud(600);
    await talk.open();
    const moves = [
      answerAloud,
      () => answerAloud().then(() => talk.voice.commit()),
      () => Promise.all([talk.voice.listen(), talk.voice.listen()]),
      () => talk.answer(`typed for ${step()}`),
      () => Promise.resolve(talk.voice.cancel()),
      () => talk.voice.listen().then(() => card.unplug()),
      async () => {
        talk.voice.rest();
        await pause(20);
        talk.voice.wake(talk.store.getState().reply?.prompt ?? "");
      },
    ];
    const expectSilence = async () => {
      if (talk.store.getState().isBusy || talk.voice.store.getState().status !== "idle") return;
      talk.voice.silence();
      const [count, answers] = [card.heard.length, saves().length];
      await pause(120);
      // An answer that was still on its way is answered, too.
      if (talk.store.getState().isBusy || saves().length > answers) return;
      expect([card.heard.length, talk.voice.store.getState().caption]).toEqual([count, undefined]);
    };
    for (let tries = 0; step() !== "done" && tries < 60; tries++) {
      Object.assign(voice.trouble, {
        refusals: random(6) === 0 ? 1 : 0,
        completions: random(3),
        delay: random(2) * random(150),
        isDeaf: random(8) === 0,
        savesNonsense: random(8) === 0,
        closesEarly: random(4) === 0,
        dropsAfter: random(6) === 0 ? random(30_000) : undefined,
      });
      if (random(5) === 0) await expectSilence();
      else if (!talk.store.getState().isBusy) void moves[random(moves.length)]!();
      await pause(random(250));
    }
    Object.assign(voice.trouble, { isDeaf: false, savesNonsense: false, dropsAfter: undefined, refusals: 0 });
    if (step() !== "done") talk.voice.cancel();
    await pause(100);
    expect(overlaps(card.heard)).toBe(false);
    const { occupation = "", workFocus = "" } = known() ?? {};
    expect(["", "The family", "typed for occupation", "Put milk on the shopping list."]).toContain(occupation);
    expect(["", "Plan the dinners", "typed for workFocus"]).toContain(workFocus);
    talk.end();
    await until(() => voice.open === 0 && card.open === 0);
  },
);
