import { expect, onTestFinished, test } from "vitest";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { soundCardForTest } from "#test/support/sound-card.ts";
import { until } from "#test/support/until.ts";
import { pause } from "#src/utils/pause.ts";
import { GuideSpeechQueue } from "./speech-queue.ts";

async function queueForTest() {
  const card = soundCardForTest();
  const { home } = await signedInPage();
  const queue = new GuideSpeechQueue(() => true);
  onTestFinished(queue.cancel);
  return { card, queue, cloud: home.clouds.Global };
}

test("a line that grows is read sentence by sentence, one after the other, and another one takes its place", async () => {
  const { card, queue } = await queueForTest();
  queue.appendCumulative("One! And t");
  await until(() => card.heard.length === 1);
  queue.finishTurn("One! And two! And the rest");
  await until(() => !queue.isActive());
  expect(card.heard).toHaveLength(3);
  expect(card.heard.every(({ from }, at) => at === 0 || from >= card.heard[at - 1]!.to)).toBe(true);

  queue.speakImmediate("Four! Five!");
  await until(() => queue.getSnapshot().speaking);
  queue.cancel();
  const count = card.heard.length;
  await pause(200);
  expect([card.heard.length, queue.getSnapshot()]).toEqual([
    count,
    { active: false, speaking: false, waitingForPlayback: false },
  ]);
});

test("a line that can't be made is only silent", async () => {
  const { card, queue, cloud } = await queueForTest();
  cloud.fail("POST /ai/v1/audio/speech", "reset");
  queue.speakImmediate("One! Two!");
  await until(() => !queue.isActive());
  expect(card.heard).toEqual([]);
});
