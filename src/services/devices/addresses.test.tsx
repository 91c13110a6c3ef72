import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { signOutSteps } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import {
  bindDeviceToCloudWithToken,
  fetchPeerIdBySn,
  getCachedPeerId,
  getMostRecentLanEndpoint,
  getRecentLanEndpoint,
  purgeCachedPeerIdsExcept,
  rememberRecentLanEndpoint,
  requestDeviceTokenFromLanNas,
  setCachedPeerId,
} from "./index.ts";

beforeEach(() => localStorage.clear());
afterEach(() => {
  vi.useRealTimers();
  localStorage.clear();
});

test("the cloud names the peer of a device, none, or why it can't", async () => {
  const { home, device } = await signedInPage();
  const cloud = home.clouds.Global;
  expect(await fetchPeerIdBySn(device.sn)).toMatch(/^peer-/);
  expect(await fetchPeerIdBySn("NOBODY")).toBeUndefined();
  cloud.fail("POST /iot/openapi/p2p/getPeerIdBySn", { code: "unavailable", reason: "DIRECTORY_DOWN" });
  await expect(fetchPeerIdBySn(device.sn)).rejects.toThrow("getPeerIdBySn 503: directory down");
});

test("the token that a device gives out binds it", async () => {
  const { home, device } = await signedInPage();
  home.clouds.Global.unbind(device.sn);
  const token = await requestDeviceTokenFromLanNas(device.host, device.port);
  expect(await bindDeviceToCloudWithToken(token)).toMatchObject({ deviceSn: device.sn });
});

test.each([
  ["another name for it", { status: 200, json: { data: { deviceToken: "t" } } }, "t"],
  ["no token", { status: 200, json: { data: {} } }, /缺 device_token 字段$/],
  ["no JSON", { status: 200, bytes: "<html>" }, /响应解析失败$/],
  ["another status", { status: 404 }, /HTTP 404/],
])("a device answers with %s", async (_, answer, expected) => {
  const { device } = await signedInPage();
  device.fail("GET /api/v1/device/issue-bind-token", answer);
  const outcome = await requestDeviceTokenFromLanNas(device.host, device.port).catch((error: Error) => error.message);
  expect(outcome).toEqual(typeof expected === "string" ? expected : expect.stringMatching(expected));
});

test("what is remembered of devices outlives damage, and ends with the sign-out", () => {
  storage.setObject(STORAGE_KEYS.cachedPeerIds, { MVT1: "   ", mvt2: "p", MVT3: 7 });
  expect(["MVT1", "MVT2", "MVT3"].map(getCachedPeerId)).toEqual([undefined, "p", undefined]);
  storage.setObject(STORAGE_KEYS.cachedPeerIds, ["p"]);
  expect(getCachedPeerId("0")).toBeUndefined();
  setCachedPeerId(" mvt1", "a");
  setCachedPeerId("MVT2", "b");
  purgeCachedPeerIdsExcept(["mvt2"]);
  expect([getCachedPeerId("MVT1"), getCachedPeerId("MVT2")]).toEqual([undefined, "b"]);

  storage.setObject(STORAGE_KEYS.recentLanEndpoints, { MVT9: { ip: " ", updatedAt: Number.MAX_SAFE_INTEGER } });
  expect(getMostRecentLanEndpoint()).toBeUndefined();
  vi.useFakeTimers({ now: 5 });
  rememberRecentLanEndpoint("MVT2", "10.0.0.2", 7);
  rememberRecentLanEndpoint("MVT1", "10.0.0.1");
  expect(getMostRecentLanEndpoint()).toEqual({ deviceSn: "MVT2", ip: "10.0.0.2", port: 7, updatedAt: 5 });

  void signOutSteps.run("forgetLanEndpoints", "forgetPeerIds");
  expect([getRecentLanEndpoint("MVT1"), getCachedPeerId("MVT2")]).toEqual([undefined, undefined]);
});
