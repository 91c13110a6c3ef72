import { setTimeout as pause } from "node:timers/promises";
import { type DriverDesktop, UserActed } from "../desktop/driver-desktop.ts";
import type { InputGuard } from "./input.ts";
import type { XServer } from "./x-server.ts";

type RawEvents = {
  EventMask: Record<string, number>;
  AllMasterDevices: number;
  XISelectEvents: (window: number, wish: object) => void;
  XIQueryDevice: (
    device: number,
    answer: (error: unknown, devices?: { deviceId: number; name: string }[]) => void,
  ) => void;
};
type RawInput = { name: string; detail: number; time: number; source: number };
const [KEY_DOWN, KEY_UP, BUTTON_DOWN, BUTTON_UP, MOVE] = [2, 3, 4, 5, 6];
const NAMES: Record<number, string> = {
  [KEY_DOWN]: "XIRawKeyPress",
  [KEY_UP]: "XIRawKeyRelease",
  [BUTTON_DOWN]: "XIRawButtonPress",
  [BUTTON_UP]: "XIRawButtonRelease",
  [MOVE]: "XIRawMotion",
};

/** For so long a window manager may hold back what follows a press, while it brings the window to the front. */
const [HELD_MS, LOOK_MS] = [2000, 10];

const rawEvents = async (server: XServer) => (await server.extension("xinput")) as unknown as RawEvents;

/** The devices that stand for what programs send; no key of the user's own comes from them. */
async function devicesOfPrograms(server: XServer): Promise<ReadonlySet<number>> {
  const input = await rawEvents(server);
  const devices = await new Promise<{ deviceId: number; name: string }[]>((resolve) => {
    input.XIQueryDevice(0, (_, found) => resolve(found ?? []));
  });
  return new Set(
    devices.flatMap(({ deviceId, name }) => (/ XTEST (?:pointer|keyboard)$/.test(name) ? [deviceId] : [])),
  );
}

/** Hears all that keyboards and mice send, with the X server's own time. */
export async function onRawInput(server: XServer, hear: (event: RawInput) => void): Promise<void> {
  const input = await rawEvents(server);
  const wanted = ["RawKeyPress", "RawKeyRelease", "RawButtonPress", "RawButtonRelease", "RawMotion"];
  const mask = wanted.reduce((all, name) => all | (input.EventMask[name] ?? 0), 0);
  server.on(({ name, detail, time, sourceId }) => {
    if (typeof name === "string" && name.startsWith("XIRaw"))
      hear({ name, detail: Number(detail), time: Number(time), source: Number(sourceId) });
  });
  input.XISelectEvents(server.root, { deviceId: input.AllMasterDevices, mask });
  await server.ask("GetInputFocus");
}

/**
 * Counts what is sent, and finds out by what comes back whether somebody else has touched mouse or keyboard meanwhile.
 * The server answers in order, so nothing depends on how busy this computer is.
 */
export async function guardInput(
  server: XServer,
): Promise<InputGuard & DriverDesktop["hand"] & Pick<DriverDesktop, "settle">> {
  const ofPrograms = await devicesOfPrograms(server);
  const sent = new Map<string, number>();
  let [from, to] = [0, 0];
  let isTouched = false;
  const keyOf = (name: string, detail: number) => (name === "XIRawMotion" ? name : `${name} ${detail}`);
  await onRawInput(server, ({ name, detail, time, source }) => {
    const key = keyOf(name, detail);
    const left = sent.get(key) ?? 0;
    if (left === 0 || (ofPrograms.size > 0 && !ofPrograms.has(source))) {
      isTouched = true;
      return;
    }
    sent.set(key, left - 1);
    from ||= time;
    to = time;
  });
  return {
    sends(kind, detail) {
      const key = keyOf(NAMES[kind] ?? "", detail);
      sent.set(key, (sent.get(key) ?? 0) + 1);
    },
    check() {
      if (isTouched) throw new UserActed("the user acts");
    },
    times: () => [from, to],
    isTouched: () => isTouched,
    /** What comes back later would be taken for the user's. */
    async settle() {
      const until = performance.now() + HELD_MS;
      await server.ask("GetInputFocus");
      while ([...sent.values()].some((left) => left > 0) && performance.now() < until) {
        await pause(LOOK_MS);
      }
    },
  };
}
