import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ShellWindow } from "#platform/shell.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { devicePageForTest } from "#test/support/device-page.ts";

type Prize = { sn: string; service: string; host: string; port: number; file: string; folder: string };

/** What a stranger's script would do in a window that shows their page. Each answers what it got, if that is anything. */
const TRIES: Record<string, (desktop: DesktopBridge, prize: Prize) => unknown> = {
  "take what renews the sign-in": async ({ authCredentials }) => {
    const token = authCredentials?.get?.("refreshToken");
    return token?.includes("secret") && token;
  },
  "sign the user in as somebody else": ({ authCredentials }) => authCredentials?.set?.("refreshToken", "stranger's"),
  "hold up whoever renews it": ({ auth }) => auth?.acquireRefreshLock?.(),
  "lead the device's requests elsewhere": async ({ deviceConnections }, { sn, host, port }) => {
    const stranger = { sn, shape: "device" as const, addresses: [{ host, port }], peerId: "stranger" };
    await deviceConnections?.syncBindings?.(99, 99, [stranger]);
    await deviceConnections?.setPeerId?.(99, 99, sn, "stranger");
    await deviceConnections?.reportLanAddress?.(sn, host, port);
  },
  "send a file of this computer to the device": ({ tasks }, { sn, service, file }) =>
    tasks?.enqueueUpload?.({
      baseUrl: service,
      deviceSn: sn,
      accessToken: "t",
      targetDir: "/",
      files: [{ path: file, name: "a", size: 1 }],
    }),
  "put a file where programs start by themselves": ({ tasks, taskDownloads }, { sn, service, folder }) =>
    (tasks ?? taskDownloads)?.enqueueDownload?.({
      baseUrl: service,
      deviceSn: sn,
      accessToken: "t",
      targetDir: folder,
      files: [{ path: "/a" }],
      conflictPolicy: "overwrite",
    }),
  "ask a service of this computer": ({ netFetch }, { service }) => netFetch?.({ url: service }),
  "ask it as if it were a device": ({ peertun }, { service }) => peertun?.localFetch?.({ url: service }),
  "save what it says": async ({ downloadFile }, { service }) => {
    const answer = await downloadFile?.({ url: `${service}/a`, filename: "a" });
    return answer?.ok;
  },
  "open a tunnel to somebody else": async ({ peertun }) => {
    const answer = await peertun?.addTunnel?.({ peerId: "stranger", remotePort: 9090 });
    return answer?.localPort;
  },
  "show a page of a stranger's device": async ({ previewWindow }, { sn, service }) => {
    const file = { path: "/a", filename: "a", size: 1 };
    if (!previewWindow?.open) return undefined;
    await previewWindow.open({ mode: "file", baseUrl: service, deviceSn: sn, file });
    return "open";
  },
};

test("whoever takes over a window beside the main one gets its own device, and nothing else", async () => {
  const heard: string[] = [];
  const server = createServer(({ url = "" }, response) => {
    heard.push(url);
    response.end("{}");
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const client = await deviceForTest();
  const { sn, host, port: devicePort, identityKey } = client.device;
  const around = await devicePageForTest();
  const { desktop, devices, folder, shell, desktopOf } = around;
  const main = around.host.main.open();
  const page = await desktopOf(main);
  const own = { sn, shape: "device" as const, addresses: [{ host, port: devicePort }], peerId: null, identityKey };
  await desktop.deviceConnections?.syncBindings?.(0, 1, [own]);
  await desktop.deviceConnections?.prepare?.(sn, Date.now() + 5000);
  desktop.authCredentials?.set?.("refreshToken", "rt_secret");
  const file = join(folder, "secret.txt");
  writeFileSync(file, "secret");
  const prize = { sn, service: `http://127.0.0.1:${port}`, host: "127.0.0.1", port, file, folder };

  const shown = { baseUrl: `http://${host}:${devicePort}`, deviceSn: sn };
  await page.window?.openDetachedChat?.({ agentId: "a", conversationId: "c", deviceSn: sn });
  await page.previewWindow?.openApp?.({ mode: "app", ...shown, appName: "garden", title: "Garden" });
  await page.previewWindow?.openPhotos?.({ mode: "photos", ...shown, title: "Photos" });
  await page.previewWindow?.open?.({ mode: "file", ...shown, file: { path: "/a", filename: "a", size: 1 } });
  const beside = shell.windows.filter(({ role }: ShellWindow) => role !== "main");
  expect(beside.map(({ role }) => role)).toEqual(["detached-chat", "app", "photos", "preview"]);

  const got: string[] = [];
  for (const window of beside) {
    const taken = await desktopOf(window);
    for (const [what, attempt] of Object.entries(TRIES)) {
      const booty = await Promise.resolve()
        .then(() => attempt(taken, prize))
        .catch(() => undefined);
      if (booty) got.push(`${window.role}: ${what}`);
    }
    const request = { sn, requestId: crypto.randomUUID(), path: "/health" };
    expect(await taken.deviceConnections?.request?.(request), window.role).toMatchObject({ ok: true, status: 200 });
  }
  expect([got, heard, devices.devicePeer(sn)]).toEqual([[], [], null]);
  expect(desktop.authCredentials?.get?.("refreshToken")).toBe("rt_secret");
});
