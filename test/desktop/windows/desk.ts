/** Runs as a Windows program: hands on what its test asks of the desktop, and tells what is heard there. */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DriverCalls, resolveDriver } from "#main/computer-control/desktop/driver.ts";
import type { Payload } from "#main/computer-control/desktop/payload.ts";
import { WatchedInput } from "#main/computer-control/desktop/user-input.ts";
import { ParentProcesses } from "#platform/parent-processes.ts";
import { reveal } from "#platform/chromium/outside.ts";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { secretsOfKeyStore } from "#platform/secrets.ts";
import type { MenuItem } from "#platform/services.ts";
import { windowsServices } from "#platform/windows/services.ts";
import { onLine, tell } from "./line.ts";

const log = (...said: unknown[]) => tell({ event: "log", given: said.map(String) });
const desktop = await openDesktop(log);
const services = windowsServices("Tolv", tmpdir(), log);
const hear =
  (event: string) =>
  (...given: unknown[]) =>
    tell({ event, given });

desktop.keys?.start(hear("input"), hear("failed"));
desktop.windows?.onFront(hear("front"));
desktop.texts?.onFocus(hear("focus"));
desktop.clipboard?.onChanged(hear("copied"));
const line = (label: string): MenuItem => ({ kind: "item", label, onClick: () => hear("line")(label) });

/** What an agent's hands are here, and who watches the user's. */
const found = resolveDriver("win32", process.env)!;
const driver = { ...found, before: ["--require", "./test/desktop/windows/packages.cjs", ...found.before] };
const hands = new DriverCalls(process.env);
const watched = new WatchedInput(driver);
const parents = new ParentProcesses();

const own: Record<string, (...given: never[]) => unknown> = {
  showTray: () =>
    services.tray?.show({
      icon: readFileSync("build/trayTemplate.png"),
      tooltip: "Tolv",
      items: [line("Open & go"), { kind: "separator" }, line("Quit")],
      onClick: hear("click"),
    }),
  isTrayVisible: () => services.tray?.visible,
  watchHand: () => watched.begin(hear("touched")),
  async steer(tool: string, given: Payload) {
    await watched.look();
    return watched.during(() => hands.run(driver, tool, given, 20_000));
  },
  lock: async (text: string) => Buffer.from((await secretsOfKeyStore("Tolv", log))!.lock(text)).toString("base64"),
  unlock: async (text: string) => (await secretsOfKeyStore("Tolv", log))?.unlock(Buffer.from(text, "base64")),
  program: () => process.execPath,
  folder: () => tmpdir(),
  isOurs: (pid: number) => parents.isBelow(pid, process.pid),
  reveal: (name: string) => {
    const folder = join(tmpdir(), name);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "a, b.txt"), "");
    return reveal(join(folder, "a, b.txt"));
  },
  claim: async (accelerator: string) =>
    (await services.shortcuts?.register(accelerator, () => hear("shortcut")(accelerator))) !== undefined,
};

type Asked = { id: number; name: string; given: unknown[] };
onLine((asked) => {
  const { id, name, given } = asked as Asked;
  const [part = "", call = ""] = name.split(".");
  const parts = { ...desktop, ...services } as unknown as Record<
    string,
    Record<string, (...given: unknown[]) => unknown>
  >;
  const work = async () => (call ? parts[part]?.[call]?.(...given) : own[name]?.(...(given as never[])));
  work().then(
    (value) => tell({ id, value }),
    (error: unknown) => tell({ id, error: String(error) }),
  );
});
tell({ event: "parts", given: Object.keys(desktop) });
