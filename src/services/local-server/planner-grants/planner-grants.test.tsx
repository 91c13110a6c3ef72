import { expect, onTestFinished, test } from "vitest";
import { clearAllAuthState } from "#src/services/account/index.ts";
import { SessionBoundaryError, signOutSteps } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { createLocalServerClient } from "../client.ts";
import { clearLocalServerTokens } from "../auth/device-tokens.ts";
import { getAppInstanceId } from "./app-instance.ts";
import { parsePlannerGrantClaims } from "./claims.ts";
import { mergeRecord, type RevokeRecord } from "./records.ts";
import {
  keepPlannerGrant,
  replayPlannerGrantRevokes,
  revokeAllPlannerGrantsForSession,
  revokePlannerGrantsForDevice,
} from "./revoke.ts";

const EXCHANGE = "POST /api/v1/auth/exchange";
const REVOKE = "POST /api/v1/planner/grants/revoke";

const grants = () => storage.getObject(STORAGE_KEYS.plannerGrants) as RevokeRecord[];
const outbox = () => storage.getObject(STORAGE_KEYS.plannerGrantRevokes) as RevokeRecord[];

test("a sign-out gives the grant back, at the latest when the device is there again", async () => {
  const { device, asked } = await signedInPage();
  const client = createLocalServerClient(device.host, device.sn, device.port);
  await client.ensureAuth();
  const token = client.getAuthToken();
  expect(grants()).toMatchObject([{ deviceUrl: client.baseUrl, deviceSn: device.sn }]);

  device.lan = false;
  await device.settled();
  await signOutSteps.run("revokePlannerGrants");
  expect([grants(), outbox().length]).toEqual([[], 1]);

  device.lan = true;
  await device.settled();
  const refusal = { code: 5, msg: "busy", data: null };
  for (const answer of [{ status: 500 }, { status: 201, json: {} }, { status: 200, json: refusal }]) {
    device.fail(REVOKE, answer);
    await replayPlannerGrantRevokes();
    expect(outbox()).toHaveLength(1);
  }
  await replayPlannerGrantRevokes(undefined, "MVT-OTHER");
  await replayPlannerGrantRevokes(client.baseUrl, device.sn);
  expect(outbox()).toEqual([]);
  expect(asked().slice(1)).toEqual([500, 201, 200, 200].map((status) => `${REVOKE} ${status}`));
  const refused = await fetch(`${client.baseUrl}/api/v1/chat/sessions`, {
    headers: { authorization: `Bearer ${token}` },
  });
  expect(refused.status).toBe(401);
});

test("a grant that arrives after the sign-out is given back, and its token isn't kept", async () => {
  const { home, device, asked } = await signedInPage();
  const client = createLocalServerClient(device.host, device.sn, device.port);
  device.fail(EXCHANGE, { hold: "exchange" });
  const late = expect(client.ensureAuth()).rejects.toBeInstanceOf(SessionBoundaryError);
  await home.world.holds.held("exchange");
  clearAllAuthState();
  home.world.holds.release("exchange");
  await late;
  await replayPlannerGrantRevokes();
  expect([client.getAuthToken(), outbox()]).toEqual([undefined, []]);
  expect(asked()).toEqual([`${EXCHANGE} 200`, `${REVOKE} 200`]);
});

test("the secret of a grant that came through a tunnel goes to its own device only", async () => {
  const { device, asked } = await signedInPage();
  const tunnel = `http://127.0.0.1:${device.tunnel.api}`;
  await createLocalServerClient(tunnel, device.sn).ensureAuth();
  await revokePlannerGrantsForDevice(device.sn);
  expect([grants().length, outbox().length]).toEqual([0, 1]);
  await revokePlannerGrantsForDevice(device.sn, tunnel);
  expect(outbox()).toEqual([]);
  expect(asked().slice(1)).toEqual([`${REVOKE} 200`]);
});

test("pages that come and go leave no heap of grants behind", async () => {
  const { device, asked } = await signedInPage();
  const client = createLocalServerClient(device.host, device.sn, device.port);
  for (let loads = 0; loads < 40; loads++) {
    clearLocalServerTokens();
    await client.ensureAuth();
  }
  await replayPlannerGrantRevokes();
  expect([grants().length, outbox().length]).toEqual([32, 0]);
  expect(asked().filter((line) => line === `${REVOKE} 200`)).toHaveLength(8);
  expect(await client.listAllChatSessions()).not.toHaveLength(0);
});

test("a device's token names whom it was made for", async () => {
  const { device, token } = await deviceForTest();
  const claims = parsePlannerGrantClaims(token);
  expect(claims).toMatchObject({ appInstanceId: "app-1", deviceSn: device.sn, expiresAt: expect.any(Number) });
  const [head, body = "", end] = token.split(".");
  for (const damaged of [body, `${head}.${body}`, `${head}.${body}=.${end}`, `${head}.e30.${end}`, "", 5])
    expect(parsePlannerGrantClaims(damaged)).toBeUndefined();

  const id = getAppInstanceId();
  expect([id, getAppInstanceId()]).toEqual([expect.stringMatching(/^mvapp-[0-9a-f]{32}$/), id]);
  storage.setString(STORAGE_KEYS.appInstanceId, "other");
  expect(getAppInstanceId()).not.toBe(id);
});

const grant = (createdAt: number, revokeSecret = "s", grantId = "g"): RevokeRecord => ({
  deviceUrl: "http://10.0.0.2:9090",
  deviceSn: "MVT1",
  grantId,
  revokeSecret,
  createdAt,
});
const other = grant(9, "s", "h");

test("a grant that comes while the others are given back isn't forgotten", async () => {
  onTestFinished(() => localStorage.clear());
  const [one, two] = ["one", "two"].map((id) => ({ ...grant(Date.now(), "s", id), deviceUrl: "http://127.0.0.1:1" }));
  await keepPlannerGrant(one as RevokeRecord, 0);
  const ending = revokeAllPlannerGrantsForSession();
  await keepPlannerGrant(two as RevokeRecord, 0);
  await ending;
  expect([grants(), outbox()]).toEqual([[two], [one]]);
});

test.each([
  ["new", [other], grant(1), [other, grant(1)]],
  ["older than a known one", [grant(2), other], grant(1), [grant(2), other]],
  ["newer than all known ones", [grant(1, "a"), grant(2, "b"), other], grant(3), [other, grant(3)]],
  [
    "as new, with another secret",
    [grant(1), grant(2, "a"), other],
    grant(2, "b"),
    [other, grant(2, "a"), grant(2, "b")],
  ],
  ["as new, with the same secret", [grant(2)], { ...grant(2), deviceSn: "mvt1" }, [{ ...grant(2), deviceSn: "mvt1" }]],
])("a record of a grant that is %s joins the others", (_, known, added, merged) => {
  expect(mergeRecord(known, added)).toEqual(merged);
});
