import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { hasProgram } from "#platform/find-program.ts";
import { XServer } from "#platform/linux/x-server.ts";
import { temporaryFolder } from "./temporary-folder.ts";
import { until } from "./until.ts";

/** The programs of which one is missing here; then its tests are left out. */
export const missing = (...programs: string[]): string | undefined => programs.find((name) => !hasProgram(name));

/** A screen that nobody sees, with a window manager. What starts during the test appears on it. */
export async function displayForTest(): Promise<void> {
  const screen = ["-screen", "0", "1280x800x24", "-nolisten", "tcp"];
  surround({ DISPLAY: `:${await startProgram("Xvfb", ["-displayfd", "3", ...screen], true)}` });
  await startProgram("openbox", []);
  // What opens before the window manager is there never comes to the front.
  const server = await XServer.connect();
  await until(async () => (await server.property(server.root, "_NET_SUPPORTING_WM_CHECK")).length > 0);
  server.end();
}

/** Ends with the test. What it says on its third output is the answer. */
async function startProgram(program: string, given: string[], says = false): Promise<string> {
  const child: ChildProcess = spawn(program, given, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  onTestFinished(async () => {
    child.kill("SIGTERM");
    if (child.exitCode === null && child.signalCode === null) await once(child, "exit");
  });
  if (!says) return "";
  const [said] = (await once(child.stdio[3]!, "data")) as [Buffer];
  return said.toString().trim();
}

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
export async function sessionBusForTest(): Promise<void> {
  const address = await startProgram("dbus-daemon", ["--session", "--nofork", "--print-address=3"], true);
  surround({ DBUS_SESSION_BUS_ADDRESS: address });
}

/** A sound server with two speakers and a microphone, which are heard only by programs of this test. */
export async function soundServerForTest(): Promise<void> {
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
  await startProgram("pulseaudio", [...quiet, ...modules.flatMap((module) => ["-L", module])]);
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
