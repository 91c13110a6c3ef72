import { expect, onTestFinished, test, vi } from "vitest";
import { InTurn } from "#shared/in-turn.ts";
import { CapturePermissions } from "./capture-permissions.ts";

/** A system that asks its user first, and a collector that sees the screen only if it was started with that right. */
function played({ isEverSeen = true } = {}) {
  vi.useFakeTimers();
  const rights = { accessibility: true, screenRecording: false };
  const done: string[] = [];
  const state = { isRunning: false, seesScreen: false };
  const queue = new InTurn();
  const permissions = new CapturePermissions(
    { accessibility: () => rights.accessibility, screenRecording: () => rights.screenRecording },
    {
      isWanted: () => true,
      isRunning: () => state.isRunning,
      seesScreen: () => (state.isRunning ? state.seesScreen : undefined),
      silence: () => void done.push("silent"),
      start() {
        done.push("start");
        Object.assign(state, { isRunning: true, seesScreen: rights.screenRecording && isEverSeen });
      },
      async stop() {
        done.push("stop");
        state.isRunning = false;
      },
      inLine: (work) => queue.run("", work),
      changed: () => {},
    },
  );
  onTestFinished(() => {
    permissions.end();
    vi.useRealTimers();
  });
  permissions.watch(true);
  const look = async () => {
    await vi.advanceTimersByTimeAsync(3000);
    permissions.heard();
    await vi.advanceTimersByTimeAsync(0);
    return done.splice(0);
  };
  return { rights, permissions, look };
}

test("a lost right silences the collector at once, a returned one starts it", async () => {
  const { rights, permissions, look } = played();
  expect(await look()).toEqual(["start"]);
  rights.accessibility = false;
  expect(await look()).toEqual(["silent", "stop"]);
  expect([permissions.mayStart(), await look()]).toEqual([false, []]);
  rights.accessibility = true;
  expect(await look()).toEqual(["start"]);
});

test("the right to see the screen costs one restart, and never a second one", async () => {
  const helped = played();
  await helped.look();
  helped.rights.screenRecording = true;
  expect(await helped.look()).toEqual(["stop", "start"]);
  expect(helped.permissions.now).toEqual({ accessibility: "granted", screenRecording: "granted" });

  const helpless = played({ isEverSeen: false });
  await helpless.look();
  helpless.rights.screenRecording = true;
  expect(await helpless.look()).toEqual(["stop", "start"]);
  expect(helpless.permissions.now.screenRecordingRecovery).toBe("restart-recommended");
  expect([await helpless.look(), await helpless.look()]).toEqual([[], []]);
});
