import { join } from "node:path";
import { onTestFinished } from "vitest";
import { byteStream } from "#bridge/byte-stream.ts";
import { pageObject } from "#bridge/page-object.ts";
import { pageRules, startHost, type Host } from "#main/host.ts";
import { recordShell } from "#platform/recording/record-shell.ts";
import type { Secrets } from "#platform/services.ts";
import type { ShellWindow } from "#platform/shell.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { PageFacts, WindowRole } from "#shared/bridge/kinds.ts";
import * as tables from "#shared/bridge/tables.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type Options = Parameters<typeof recordShell>[0] & {
  folder?: string;
  secrets?: Secrets | undefined;
  settings?: Record<string, string>;
};

/** The whole host over recorded windows, for one test. `open` answers the page object that a window's page gets. */
export function hostForTest({ folder = temporaryFolder(), settings = {}, ...options }: Options = {}) {
  const recorded = recordShell({ ...pageRules(() => host), ...options });
  const { shell } = recorded;
  if ("secrets" in options) Object.assign(shell.native, { secrets: options.secrets });
  const logged: string[] = [];
  const log = (level: string, message: string, detail?: unknown) =>
    void logged.push(`${level} ${message} ${detail instanceof Error ? detail.message : ""}`);
  const host: Host = startHost({
    shell,
    log,
    folder,
    settings,
    edition: "",
    locale: "en",
    installedPages: join(folder, "installed-pages"),
  });
  onTestFinished(() => {
    void shell.end();
    void host.transfers.shutdown();
    host.devices.end();
    host.tunnels.library.loadAddon()?.stop();
  });

  /** Waits for the window's page. */
  async function desktopOf(window: ShellWindow): Promise<DesktopBridge> {
    if (!window.page) await new Promise<void>((resolve) => window.on("loaded", () => resolve()));
    const { port } = recorded.pageOf(window);
    return pageObject(Object.values(tables), port.start as PageFacts, port, byteStream(port));
  }
  const open = (role: WindowRole = "main") => desktopOf(host.windows.open({ role, address: "/index.html" }));
  return { ...recorded, host, folder, logged, desktopOf, open };
}
