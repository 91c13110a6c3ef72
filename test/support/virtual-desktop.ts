import { spawn } from "node:child_process";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { AccessibilityBus } from "#platform/linux/accessible.ts";
import { openScreen, openSessionBus, startProgram } from "./screen.ts";
import { temporaryFolder } from "./temporary-folder.ts";
import { until } from "./until.ts";

export { missing } from "./screen.ts";

/** A screen that nobody sees, with a window manager. What starts during the test appears on it. */
export const displayForTest = async (): Promise<void> => surround(await openScreen(onTestFinished));

/** Sets variables of the environment until the test ends. */
function surround(variables: Record<string, string>): void {
  const before = Object.keys(variables).map((name) => [name, process.env[name]] as const);
  Object.assign(process.env, variables);
  onTestFinished(() => {
    for (const [name, value] of before) {
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
  });
}

/** A bus for the programs of a desktop, which is this process's own until the test ends. */
export const sessionBusForTest = async (): Promise<void> => surround(await openSessionBus(onTestFinished));

/**
 * The same, with what programs tell of themselves. It is there before the first of them asks: a browser asks only once, and
 * on a busy computer it would give up before that has begun.
 */
export async function accessibleBusForTest(): Promise<void> {
  await sessionBusForTest();
  const isThere = () =>
    AccessibilityBus.connect().then(
      ({ bus }) => (bus.end(), true),
      () => false,
    );
  await until(isThere);
}

/** A sound server with two speakers and a microphone, which are heard only by programs of this test. */
export async function soundServerForTest(): Promise<{ startAgain: () => Promise<void> }> {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "pulse"), { mode: 0o700 });
  const socket = join(folder, "pulse/native");
  // Without the second one all sound is far too quiet on some processors.
  surround({
    PULSE_SERVER: `unix:${socket}`,
    PULSE_NO_SIMD: "1",
    PULSE_RUNTIME_PATH: join(folder, "pulse"),
    PULSE_STATE_PATH: folder,
  });
  const modules = [
    `module-native-protocol-unix socket=${socket}`,
    "module-null-sink sink_name=speaker",
    "module-null-sink sink_name=headphones",
    "module-null-sink sink_name=room",
    "module-remap-source master=room.monitor source_name=microphone source_properties=device.description=Microphone",
  ];
  const quiet = ["-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1", "--disable-shm"];
  const given = [...quiet, ...modules.flatMap((module) => ["-L", module])];
  let end = async () => {};
  const start = async () => {
    await startProgram((one) => (end = one), "pulseaudio", given);
  };
  onTestFinished(() => end());
  await start();
  return { startAgain: () => end().then(start) };
}

export const RATE = 8000;
/** How programs are told of plain sound. */
export const pcm = ["--raw", "--format=s16le", "--channels=1", `--rate=${RATE}`];

/**
 * Plays a tone until the test ends, or until what it returns is called. A speaker that was given seconds of sound ahead
 * lets nobody hear them who begins to listen; a call hands it over as late as it can.
 */
export function playTone(speaker: string, frequency: number, { likeCall = false } = {}): () => void {
  const late = likeCall ? ["--latency-msec=50"] : [];
  const player = spawn("pacat", [...pcm, ...late, `--device=${speaker}`], { stdio: ["pipe", "ignore", "ignore"] });
  const tone = Buffer.alloc(RATE * 2);
  for (let at = 0; at < RATE; at++) tone.writeInt16LE(10_000 * Math.sin((2 * Math.PI * frequency * at) / RATE), at * 2);
  const goOn = () => {
    while (player.stdin.write(tone));
  };
  player.stdin.on("drain", goOn).on("error", () => {});
  goOn();
  const end = () => void player.kill();
  onTestFinished(end);
  return end;
}
