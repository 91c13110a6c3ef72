/** Runs as a Windows program: hands on what its test asks of the desktop, and tells what is heard there. */
import { readFileSync } from "node:fs";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import type { MenuItem } from "#platform/services.ts";
import { windowsServices } from "#platform/windows/services.ts";
import { onLine, tell } from "./line.ts";

const log = (...said: unknown[]) => tell({ event: "log", given: said.map(String) });
const desktop = await openDesktop(log);
const services = windowsServices("Tolv", log);
const hear =
  (event: string) =>
  (...given: unknown[]) =>
    tell({ event, given });

desktop.keys?.start(hear("input"), hear("failed"));
desktop.windows?.onFront(hear("front"));
desktop.texts?.onFocus(hear("focus"));
desktop.clipboard?.onChanged(hear("copied"));
const line = (label: string): MenuItem => ({ kind: "item", label, onClick: () => hear("line")(label) });

const own: Record<string, (...given: never[]) => unknown> = {
  showTray: () =>
    services.tray?.show({
      icon: readFileSync("build/trayTemplate.png"),
      tooltip: "Tolv",
      items: [line("Open & go"), { kind: "separator" }, line("Quit")],
      onClick: hear("click"),
    }),
  isTrayVisible: () => services.tray?.visible,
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
