import { expect, test } from "vitest";
import { appShareEntryOrigin, appShareLANHost, parseAppShareCapabilities } from "./capabilities.ts";
import { parseAppSharing, saveAppSharing } from "./sharing.ts";
import { isFrameBlockedByMixedContent, prepareAppFrameURL } from "./frame-address.ts";
import { importAppPackage } from "./package-import.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { clientForTest } from "#test/support/device-client.ts";

test.each([
  ["10.0.0.1", "10.0.0.1"],
  ["172.31.255.1", "172.31.255.1"],
  ["172.32.0.1", undefined],
  ["192.168.1.256", undefined],
  ["192.168.1.01", undefined],
  ["192.168.1", undefined],
  ["192.168.1.1.", undefined],
  ["127.0.0.1", undefined],
  ["fd00::1", "[fd00::1]"],
  ["FD00:0::0001", "[fd00::1]"],
  ["fe80::1", undefined],
  ["fd00:::1", undefined],
  ["device.local", undefined],
])("the host %s of a shared app: %s", (host, expected) => {
  expect(appShareLANHost(host)).toBe(expected);
});

test.each([
  ["http://192.168.1.2:8080", true],
  ["http://[fd00::1]", true],
  ["http://192.168.1.2/", false],
  ["http://192.168.1.2:80", false],
  ["https://192.168.1.2", false],
  ["http://me@192.168.1.2", false],
])("an app can be reached at %s: %s", (origin, can) => {
  expect(appShareEntryOrigin(origin) === origin).toBe(can);
});

test("what a device says of its apps is read strictly where it opens doors, and leniently elsewhere", () => {
  const none = { supported: false, clientAccess: false, entryOrigins: [] };
  expect(parseAppShareCapabilities({ code: 200, data: {} })).toEqual(none);
  const origins = Array.from({ length: 20 }, (_, at) => `http://10.0.0.${at + 1}`);
  const app_share = { v1: "yes", client_access_v1: true, entry_origins: ["ftp://a", origins[0], ...origins] };
  expect(parseAppShareCapabilities({ app_share })).toEqual({
    supported: false,
    clientAccess: true,
    entryOrigins: origins.slice(0, 16),
  });
  for (const bad of [null, { code: 500, data: {} }, { data: 1 }, { app_share: { client_access_v1: "yes" } }])
    expect(() => parseAppShareCapabilities(bad)).toThrow("invalid app capability response");
});

test.each([
  ['{"code":"200","data":{"slug":"notes"}}', "notes"],
  ['{"code":200,"data":{"slug":"notes"}}', "notes"],
  ['{"code":"500","msg":"busy"}', "busy"],
  ['{"error":{"message":"busy"}}', "the device hasn't said what became of the package"],
  ["<html>", "the device hasn't said what became of the package"],
])("an app counts as brought to the device only when that says so: %s", async (body, outcome) => {
  const client = { request: async () => new Response(body) } as unknown as LocalServerClient;
  const end = importAppPackage(client, new Blob(["x"])).then(
    ({ slug }) => slug,
    (error: Error) => error.message,
  );
  expect(await end).toBe(outcome);
});

const id = "s".repeat(20);
const share = { id, path: `/api/v1/app-shares/${id}`, password_protected: true, expires_at: "2027-01-01T00:00:00Z" };
const sharing = { supported: true, permission: "app", risks: ["data"], share };

test("a share counts only with a password, an end and an address of its own", async () => {
  expect(parseAppSharing({ ...sharing, share: { ...share, link_path: `/s/${id}`, status: "paused" } })).toEqual({
    supported: true,
    risks: ["data"],
    share: { id, path: share.path, linkPath: `/s/${id}`, expiresAt: share.expires_at, status: "unknown" },
  });
  expect(parseAppSharing({ ...sharing, permission: "all", share: undefined })).toEqual({
    supported: false,
    risks: ["data"],
  });
  for (const change of [
    { id: "short" },
    { path: "/x" },
    { password_protected: false },
    { expires_at: "soon" },
    { link_path: "/s/other" },
  ])
    expect(() => parseAppSharing({ ...sharing, share: { ...share, ...change } })).toThrow("invalid application share");
  const { client, asked } = await clientForTest();
  await expect(saveAppSharing(client, "notes", 14 as 7, "long enough")).rejects.toThrow("invalid sharing settings");
  await expect(saveAppSharing(client, "notes", 7, "short")).rejects.toThrow("invalid sharing settings");
  expect(asked()).toEqual([]);
});

test("an app's address holds a ticket of its own for each load, and an older device needs none", async () => {
  const { client, answer } = await clientForTest();
  const ticketOf = async () => new URL(await prepareAppFrameURL(client, "notes")).searchParams.get("ticket");
  expect(await ticketOf()).not.toBe(await ticketOf());
  const path = "/api/v1/apps/notes/access/open?ticket=";
  const ticket = "t".repeat(20);
  for (const open_path of [
    `${path}${ticket}&a=1`,
    `${path}${ticket}#a`,
    `${path}short`,
    `http://evil.example${path}${ticket}`,
    7,
  ]) {
    answer("POST /api/v1/apps/notes/access-session", { open_path });
    await expect(prepareAppFrameURL(client, "notes")).rejects.toThrow("invalid application access ticket");
  }
  const older = await clientForTest({ clientAccess: false });
  expect(await prepareAppFrameURL(older.client, "notes")).toBe(older.client.getNasAppHttpUrl("notes"));
  expect(older.asked()).toEqual(["GET /gateway/v1/capabilities"]);
});

test.each([
  ["https://tolv.example/", "http://192.168.1.4:8080/app", true],
  ["https://tolv.example/", "https://app.tolv.example/", false],
  ["https://tolv.example/", "http://a--app.localhost:4000/", false],
  ["http://192.168.1.4/", "http://192.168.1.4/app", false],
])("on the page %s the frame %s is blocked: %s", (page, src, isBlocked) => {
  expect(isFrameBlockedByMixedContent(src, page)).toBe(isBlocked);
});
