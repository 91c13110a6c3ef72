import { spawn } from "node:child_process";
import { hasProgram } from "#platform/find-program.ts";
import { oneAtATime } from "./one-at-a-time.mjs";

/** What tests and the simulated home need of the system beside a browser, and the packages that bring it. Without one its tests are left out. */
const programs: Record<string, string> = {
  Xvfb: "xvfb",
  openbox: "openbox",
  "dbus-daemon": "dbus",
  pulseaudio: "pulseaudio",
  pactl: "pulseaudio-utils",
  xterm: "xterm",
  zsh: "zsh",
  git: "git",
  // A small Windows. The other one has nothing but its 64-bit part.
  wine: "wine",
  "../lib/wine/wine64": "wine64",
  // The voice of the simulated cloud.
  "espeak-ng": "espeak-ng",
  // Brings what programs show to assistive ones. It lies beside the folders that are searched.
  "../libexec/at-spi-bus-launcher": "at-spi2-core",
};

export function run(command: string[]): Promise<{ worked: boolean; output: string }> {
  return new Promise((resolve) => {
    const child = spawn(command[0] ?? "", command.slice(1), { stdio: ["ignore", "pipe", "pipe"] });
    let output = "";
    child.stdout.on("data", (chunk) => (output += chunk));
    child.stderr.on("data", (chunk) => (output += chunk));
    child.on("error", () => resolve({ worked: false, output }));
    child.on("close", (code) => resolve({ worked: code === 0, output }));
  });
}

/** The start of a command that may change the system without asking anyone, or undefined. */
async function asRoot(): Promise<string[] | undefined> {
  if (process.getuid?.() === 0) return ["env"];
  // sudo forgets the proxy of its caller.
  const proxies = ["http_proxy", "https_proxy", "no_proxy"].flatMap((name) => {
    const value = process.env[name] ?? process.env[name.toUpperCase()];
    return value ? [`${name}=${value}`] : [];
  });
  return (await run(["sudo", "-n", "true"])).worked ? ["sudo", "-n", "env", ...proxies] : undefined;
}

/** The start of an apt-get command, where packages can be installed without asking anyone. */
export async function aptAsRoot(): Promise<string[] | undefined> {
  if (process.platform !== "linux" || !(await run(["apt-get", "--version"])).worked) return undefined;
  const root = await asRoot();
  return root && [...root, "DEBIAN_FRONTEND=noninteractive", "apt-get", "-qq", "-o", "DPkg::Lock::Timeout=300"];
}

/** Brings what is missing, where the system lets itself be changed. */
export async function ensureSystemPrograms(wanted = Object.keys(programs)): Promise<void> {
  const missing = () => wanted.filter((program) => !hasProgram(program));
  if (!missing().length) return;
  await oneAtATime("browser", async () => {
    const packages = missing().map((program) => programs[program] ?? program);
    const apt = packages.length ? await aptAsRoot() : undefined;
    if (!apt) return;
    const install = async (...names: string[]) =>
      (await run([...apt, "install", "--no-install-recommends", ...names])).worked;
    if (await install(...packages)) return;
    if (!(await run([...apt, "update"])).worked || (await install(...packages))) return;
    // One that this system doesn't have keeps none of the others away.
    for (const name of packages) await install(name);
  });
}
