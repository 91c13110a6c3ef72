import { onTestFinished } from "vitest";
import { byteStream } from "#bridge/byte-stream.ts";
import { pageObject } from "#bridge/page-object.ts";
import { serveBridge } from "#main/bridge/serve.ts";
import { serveDeviceConnections } from "#main/device/device-connections.ts";
import type { OpenTunnels } from "#main/device/device-registry.ts";
import { recordShell } from "#platform/recording/record-shell.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { PageFacts, WindowRole } from "#shared/bridge/kinds.ts";
import * as tables from "#shared/bridge/tables.ts";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";

/** The host's part in device requests, with played pages that speak to it over the real bridge. */
export function hostOfDevices({ openTunnels }: { openTunnels?: OpenTunnels } = {}) {
  const recorded = recordShell();
  const { shell } = recorded;
  const connections = serveDeviceConnections({
    serve: serveBridge(shell, () => {}),
    settings: { [SIMULATED_HOME_SETTING]: "1" },
    mayReach: (window) => window.role === "main",
    ...(openTunnels && { openTunnels }),
  });

  async function openPage(role: WindowRole = "main") {
    const window = shell.open({ role, address: "/index.html" });
    await new Promise<void>((resolve) => window.on("ready", resolve));
    const page = recorded.pageOf(window);
    const facts: PageFacts = {
      role,
      platform: "linux",
      nativeWindowControls: false,
      onboardingShadow: false,
      clouds: {},
    };
    const desktop: DesktopBridge = pageObject(Object.values(tables), facts, page.port, byteStream(page.port));
    return { window, page, desktop };
  }

  return { ...recorded, ...connections, openPage };
}

/** The same for one test, whose own code is the page. */
export async function devicePageForTest(options?: Parameters<typeof hostOfDevices>[0]) {
  const host = hostOfDevices(options);
  const opened = await host.openPage();
  globalThis.desktop = opened.desktop;
  onTestFinished(() => {
    globalThis.desktop = undefined;
    host.end();
  });
  return { ...host, ...opened };
}
