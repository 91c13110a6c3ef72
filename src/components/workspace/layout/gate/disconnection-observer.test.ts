import { afterEach, expect, test, vi } from "vitest";
import type { ConnectionSnapshot } from "./connection-snapshot.ts";
import { type GatePresentation, WorkspaceDisconnectionObserver } from "./disconnection-observer.ts";

afterEach(() => void vi.useRealTimers());

const online = { targetSn: "A", phase: "connected", hasRoute: true } as const;
const away = { targetSn: "A", phase: "reconnecting", hasRoute: false } as const;

type Step = Partial<ConnectionSnapshot> | { wait: number } | { sleep: number } | { pending: boolean };

/** Plays what happens to the connection; the result is what the gate showed, in order. */
function play(steps: readonly Step[]): GatePresentation[] {
  vi.useFakeTimers();
  const shown: GatePresentation[] = [];
  let snapshot: ConnectionSnapshot = {
    phase: "idle",
    result: null,
    targetSn: null,
    hasRoute: undefined,
    switchingDeviceSn: null,
  };
  let pending = false;
  const observer = new WorkspaceDisconnectionObserver(
    () => snapshot,
    () => pending,
    (presentation) => shown.push(presentation),
  );
  for (const step of steps) {
    if ("sleep" in step) vi.setSystemTime(Date.now() + step.sleep);
    else if ("wait" in step) vi.advanceTimersByTime(step.wait);
    else if ("pending" in step) pending = step.pending;
    else snapshot = { ...snapshot, ...step };
    observer.observe();
  }
  observer.clear();
  return shown;
}

const open = (targetSn: string) => ({ targetSn, blocked: false });
const shut = (targetSn: string) => ({ targetSn, blocked: true });

test.each<[string, Step[], GatePresentation[]]>([
  ["a gap of 2.9 s is nobody's business", [online, away, { wait: 2900 }, online, { wait: 5000 }], [open("A")]],
  [
    "after 3 s the gate closes, and opens with the first route",
    [online, away, { wait: 3000 }, online],
    [open("A"), shut("A"), open("A")],
  ],
  ["two short gaps don't add up", [online, away, { wait: 2000 }, online, away, { wait: 2000 }], [open("A")]],
  [
    "another device gets a time of its own",
    [online, away, { wait: 3000 }, { targetSn: "B" }, { wait: 2999 }, { wait: 1 }],
    [open("A"), shut("A"), open("B"), shut("B")],
  ],
  [
    "an attempt of the user keeps the gate closed until it has ended",
    [online, away, { wait: 3000 }, { pending: true }, online, { wait: 9000 }, { pending: false }],
    [open("A"), shut("A"), open("A")],
  ],
  [
    "a computer that slept gives the device its time anew",
    [online, away, { wait: 1000 }, { sleep: 3_600_000 }, { wait: 2000 }, { wait: 2900 }, online],
    [open("A")],
  ],
  [
    "a failed attempt counts for a device that was there before",
    [online, { hasRoute: undefined, phase: "failed" }, { wait: 3000 }],
    [open("A"), shut("A")],
  ],
  ["and not for one that nobody has seen yet", [{ targetSn: "A", phase: "failed" }, { wait: 9000 }], [open("A")]],
  ["without a device there is nothing to miss", [{ hasRoute: false }, { wait: 9000 }], []],
])("%s", (_, steps, expected) => expect(play(steps)).toEqual(expected));
