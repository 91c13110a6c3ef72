import { afterEach, expect, test, vi } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { requestAppUpgradeForContractMismatch } from "./app-upgrade.ts";
import { createLocalServerClient } from "./client.ts";
import { fetchClientLogCapabilities } from "./diagnostics.ts";
import { capabilitiesIn } from "./probes.ts";

afterEach(() => {
  globalThis.desktop = undefined;
});

test.each([
  ["10.0.0.2", undefined, "http://10.0.0.2:9090"],
  ["fe80::1", 81, "http://[fe80::1]:81"],
  ["https://box.example.com/", 81, "https://box.example.com/"],
])("a client for %s", (address, port, baseUrl) => {
  expect(createLocalServerClient(address, "MVT1", port).baseUrl).toBe(baseUrl);
});

test("files have addresses that players and pictures can open", () => {
  const client = createLocalServerClient("http://10.0.0.2:9090/", "mvt1");
  expect(client.getViewUrl("docs//a b/")).toBe("http://10.0.0.2:9090/api/v1/file/view?path=%2Fdocs%2Fa+b");
  expect(client.getThumbnailUrl("/a", 300)).toBe("http://10.0.0.2:9090/api/v1/file/thumbnail?path=%2Fa&size=400");
  expect(client.resolveMediaThumbnailUrl("//evil.example/t?size=1")).toBe("http://10.0.0.2:9090/t?size=1");
  expect(client.getPlayUrl("/a")).toBe("http://10.0.0.2:9090/api/v1/file/view?path=%2Fa");
  for (const address of [
    client.getViewUrl,
    client.getPlayUrl,
    (path: string, at?: number) => client.getThumbnailUrl(path, 1, at),
  ])
    expect(new Set([undefined, 1, 2, 2].map((version) => address("/a", version))).size).toBe(3);
  globalThis.desktop = { capabilities: { deviceMediaStream: true } } as DesktopBridge;
  expect(client.getPlayHlsUrl("k", "/a")).toBe("morvane-device-media://mvt1/api/v1/file/play/hls?uni_key=k&path=%2Fa");
});

test("a device tells whether it is there, and what it can do", async () => {
  const { client, device } = await clientForTest();
  const readiness = async (services: typeof device.services) => {
    device.services = services;
    return client.probeGatewayReadiness();
  };
  expect([await readiness("starting"), await readiness("draining"), await readiness("up")]).toEqual([
    "gateway_only",
    "unreachable",
    "ready",
  ]);
  expect(await client.getRuntimeCapabilities({ strict: true })).toContain("chat");
  expect(await client.observesReplacementContract("file.bookmarks.v1")).toBe(false);
  expect(await fetchClientLogCapabilities(client)).toMatchObject({ max_entries: 200 });
  device.fail("GET /api/v1/diagnostics/client-logs/capabilities", {
    status: 200,
    json: { code: 200, data: { schema_version: 1, max_entries: 199 } },
  });
  await expect(fetchClientLogCapabilities(client)).rejects.toThrow("CLIENT_LOG_CAPABILITY_INVALID");

  expect(capabilitiesIn({ capabilities: ["a", 5] })).toEqual(["a"]);
  expect(capabilitiesIn({ status: "ok" }, { allowLegacyHealth: true, strict: true })).toEqual([]);
  for (const capabilities of [undefined, Array(65).fill("a"), ["a".repeat(129)]])
    expect(() => capabilitiesIn({ capabilities }, { strict: true })).toThrow("runtime_capabilities_unknown");
});

test("a title of nothing but spaces is none, and a long answer is listed by its beginning", async () => {
  const { client, answer } = await clientForTest();
  answer("GET /api/v1/chat/sessions", [{ id: "a", title: " \n", last_message: `Tides${" ".repeat(70_000)}` }]);
  const [listed, ...others] = await client.listAllChatSessions();
  expect([listed?.id, listed?.title, listed?.last_message?.trim(), others]).toEqual(["a", undefined, "Tides", []]);
});

test("pages of history are asked for within what a device allows, and have time to come over a slow way", async () => {
  const { client, asked } = await clientForTest();
  const [session] = await client.listChatSessions("main");
  const id = session?.id ?? "";
  const patience = vi.spyOn(AbortSignal, "timeout");
  await client.getChatSessionHistory("main", id, { limit: 5, around: 7 });
  await client.getChatSessionHistoryDelta("main", id, { since: { updated_seq: 1 }, rowsLimit: 750.9 });
  await client.getChatSessionHistoryDelta("main", id, { since: { updated_seq: 1, row_key: 2 }, rowsLimit: 0 });
  await client.getChatSessionTurnActivities("main", id, "t", { cursor: "", limit: 3.7 });
  expect(
    asked()
      .slice(1)
      .map((line) => line.split("?")[1]),
  ).toEqual([
    "limit=5&around=7",
    "since_updated_seq=1&rows_limit=500",
    "since_updated_seq=1&since_row_key=2&rows_limit=1",
    "limit=3",
  ]);
  expect(patience.mock.calls.map(([ms]) => Math.round(ms / 10_000))).toEqual([3, 3, 3, 3]);
  patience.mockRestore();
  for (const index of [32, 1.5, -1])
    await expect(client.getDelegationTaskLog("main", "d", index)).rejects.toThrow("Invalid delegation task index");
});

test("an application that is too old for its device updates itself, or takes up newer pages", async () => {
  const steps: string[] = [];
  const step = (name: string, phase: string) => async () => (steps.push(name), { phase });
  const upgrade = () => requestAppUpgradeForContractMismatch(() => steps.push("reload"));
  await upgrade();
  const updater = {
    checkForAppUpdate: step("check", "available"),
    downloadAppUpdate: step("download", "downloaded"),
    installAppUpdate: step("install", "restarting"),
  };
  globalThis.desktop = updater as unknown as DesktopBridge;
  await upgrade();
  globalThis.desktop = { ...updater, downloadAppUpdate: step("download", "error") } as unknown as DesktopBridge;
  await upgrade();
  expect(steps).toEqual(["reload", "check", "download", "install", "check", "download", "reload"]);
});
