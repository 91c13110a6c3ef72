import { expect, test } from "vitest";
import { createMeetingRecordingPresenceReporter } from "./presence-reporter.ts";

test("the host hears changes at once, and the time once a second with its newest value", () => {
  const sent: string[] = [];
  let now = 0;
  let timer: { at: number; work: () => void } | undefined;
  const reporter = createMeetingRecordingPresenceReporter(
    ({ phase, elapsedMs, pauseFailed }) =>
      sent.push(`${now}: ${phase} ${elapsedMs}${pauseFailed ? " not paused" : ""}`),
    {
      now: () => now,
      after: (ms, work) => {
        timer = { at: now + ms, work };
        return () => (timer = undefined);
      },
    },
  );
  const goTo = (time: number) => {
    if (timer && timer.at <= time) {
      now = timer.at;
      const { work } = timer;
      timer = undefined;
      work();
    }
    now = time;
  };
  for (const at of [0, 300, 600, 900, 1200]) {
    goTo(at);
    reporter.report("recording", at);
  }
  goTo(2500);
  reporter.report("recording", 2500, true);
  reporter.report("paused", 2500);
  reporter.report("idle", 0);
  reporter.report("idle", 0);
  expect(sent).toEqual([
    "0: recording 0",
    "1000: recording 900",
    "2000: recording 1200",
    "2500: recording 2500 not paused",
    "2500: paused 2500",
    "2500: idle 0",
  ]);
  expect(timer).toBeUndefined();
});
