import { expect, test } from "vitest";
import type { WindowModel } from "#platform/common/window-model.ts";
import type { ShellWindow } from "#platform/shell.ts";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { hostForTest } from "#test/support/host.ts";
import { clampWindowPosition } from "./detached-chats.ts";

const chat = { agentId: "agent", conversationId: "c&1", title: "Plans", deviceSn: "own" };

async function started(settings: Record<string, string> = {}) {
  const around = hostForTest({ settings });
  const main = around.host.main.open();
  const page = await around.desktopOf(main);
  const chats = () => around.shell.windows.filter(({ role }) => role === "detached-chat");
  return { ...around, main, page, chats, first: () => chats()[0] as ShellWindow };
}

test("a conversation opens once in a window of its own, and closes with the page that it came from", async () => {
  const { page, chats, first, desktopOf, main, shell } = await started();
  const open = (change = {}) => page.window?.openDetachedChat?.({ ...chat, ...change });
  expect([await open(), await open(), await open({ conversationId: "" }), chats().length]).toEqual([
    true,
    true,
    false,
    1,
  ]);
  const detached = await desktopOf(first());
  expect(Object.fromEntries(new URL(first().page?.address ?? "").searchParams)).toEqual({
    detachedChat: "1",
    detachedAgentId: "agent",
    detachedConversationId: "c&1",
    detachedDeviceSn: "OWN",
  });
  detached.window?.setDetachedChatTitle?.("Other plans");
  expect([first().looks.title, detached.window?.openDetachedChat]).toEqual(["Other plans", undefined]);
  main.show();
  first().show();
  detached.window?.closeCurrentDetachedChat?.();
  expect([chats(), main.state.focused]).toEqual([[], true]);

  const { bounds } = main.state;
  const inside = { x: bounds.x + 5, y: bounds.y + 5 };
  expect([await open({ droppedAt: inside }), await open({ droppedAt: { x: 1919, y: 3 } })]).toEqual([false, true]);
  expect(first().state.bounds).toMatchObject({ x: 1920 - 840, y: 0 });
  page.window?.closeDetachedChats?.();
  expect(chats()).toEqual([]);

  await open();
  main.destroy();
  expect(shell.windows).toEqual([]);
});

test("a window that went on to another conversation stands for that one", async () => {
  const { page, chats } = await started();
  const open = (conversationId: string) => page.window?.openDetachedChat?.({ ...chat, conversationId });
  await open("one");
  const goOn = (route: string) =>
    (chats()[0] as WindowModel).navigates(`http://app.shell.localhost/index.html#${route}`, true);
  goOn("/workspace/chat/agent?detachedChat=true&conversationId=two");
  await open("two");
  expect(chats().length).toBe(1);
  await open("one");
  expect(chats().length).toBe(2);
  goOn("/workspace/chat?detachedChat=true");
  await open("two");
  expect(chats().length).toBe(3);
});

test("a detached chat has only what a conversation needs of this computer", async () => {
  const { page, first, desktopOf } = await started();
  await page.window?.openDetachedChat?.(chat);
  const detached = await desktopOf(first());
  const members = Object.entries(detached).flatMap(([name, value]) =>
    ["accountSession", "window", "files"].includes(name)
      ? Object.keys(value).map((member) => `${name}.${member}`)
      : name,
  );
  expect(members.sort().join(" ")).toBe(
    "abortNetFetch auth authCredentials capabilities clouds crashReports deviceConnections downloadFile " +
      "files.getPathForFile " +
      "getRendererInfo getVersion localNetworkSettingsName microphone netFetch openExternal pageStorage peertun performanceMetrics platform taskDownloads " +
      "window.closeCurrentDetachedChat window.openIntegrationSettings window.role window.setDetachedChatTitle",
  );
});

test("a detached chat reaches its own device only, and names no address itself", async () => {
  const { page, first, desktopOf, host } = await started();
  const device = (sn: string, address: string) => ({
    sn,
    shape: "device" as const,
    addresses: [{ host: address, port: 9 }],
    peerId: null,
  });
  await page.deviceConnections?.syncBindings?.(0, 1, [device("OWN", "127.0.0.1"), device("OTHER", "127.0.0.1")]);
  await page.window?.openDetachedChat?.(chat);
  const detached = (await desktopOf(first())).deviceConnections;
  await detached?.syncBindings?.(0, 1, [device("OWN", "192.0.2.1"), device("NEW", "192.0.2.1")]);
  await detached?.setPeerId?.(0, 1, "OWN", "another");
  expect([host.devices.get("NEW"), host.devices.devicePeer("OWN")]).toEqual([undefined, null]);
  const request = { sn: "OTHER", requestId: crypto.randomUUID(), path: "/api/x" };
  expect(await detached?.request?.(request)).toMatchObject({
    ok: false,
    errorCode: "network_unreachable",
    errorStage: "connect",
  });
  expect((await detached?.prepare?.("OTHER", Date.now() + 5000))?.route).toBeNull();
  host.devices.end();
});

test("what a detached chat fetches by itself comes from its own device or the cloud", async () => {
  const { page, first, desktopOf } = await started({ [SIMULATED_HOME_SETTING]: "1" });
  const [own, other] = await Promise.all([deviceForTest(), deviceForTest()]);
  const devices = [own, other].map(({ device: { sn, host, port } }) => ({ sn, address: { host, port } }));
  await page.deviceConnections?.syncBindings?.(
    0,
    1,
    devices.map(({ sn, address }) => ({ sn, shape: "device", addresses: [address], peerId: null })),
  );
  for (const { sn } of devices) await page.deviceConnections?.prepare?.(sn, Date.now() + 5000);
  await page.window?.openDetachedChat?.({ ...chat, deviceSn: own.device.sn });
  const { netFetch } = await desktopOf(first());
  const answers = devices.map(async ({ address: { host, port } }) => {
    try {
      return (await netFetch?.({ url: `http://${host}:${port}/api/v1/nothing` })) && "answered";
    } catch (error) {
      return (error as Error).message;
    }
  });
  expect(await Promise.all(answers)).toEqual(["answered", "detached chat network target is not allowed"]);
});

test.each([
  [
    { x: 500, y: 300 },
    { x: 490, y: 290 },
  ],
  [
    { x: 0, y: 0 },
    { x: 100, y: 50 },
  ],
  [
    { x: 5000, y: 5000 },
    { x: 900, y: 450 },
  ],
])("a window near %o stays on its display", (point, expected) => {
  const workArea = { x: 100, y: 50, width: 1000, height: 600 };
  expect(clampWindowPosition(point, workArea, { width: 200, height: 200 }, { x: -10, y: -10 })).toEqual(expected);
  expect(clampWindowPosition(point, workArea, { width: 2000, height: 2000 }, { x: 0, y: 0 })).toEqual({
    x: 100,
    y: 50,
  });
});
