import { expect, test } from "vitest";
import type { RouteKind } from "#shared/device-route.ts";
import type { LocalHttpFailure, LocalHttpResult } from "#shared/local-http.ts";
import { validateRequest } from "./device-request.ts";
import { DeviceRoutePool, DeviceRouteUnavailableError } from "./route-pool.ts";
import { sendDeviceRequest } from "./send-device-request.ts";

const answered: LocalHttpResult = { ok: true, status: 200, headers: {}, body: "", elapsedMs: 1 };
const failed = (change: Partial<LocalHttpFailure> = {}): LocalHttpFailure => ({
  ok: false,
  error: "nothing came",
  errorCode: "connection_reset",
  errorStage: "request",
  requestMayHaveReachedServer: true,
  elapsedMs: 1,
  ...change,
});
const unseen = failed({ errorStage: "connect", errorCode: "connection_refused", requestMayHaveReachedServer: false });

const addressOf = (kind: RouteKind) => ({
  baseUrl: `http://${kind}`,
  transferBaseUrl: `http://${kind}`,
  resolveOtaBaseUrl: async () => `http://${kind}-firmware/morvane/ota/v1`,
});

/** Sends one request over these ways; each send gets the next result, the last one for ever. */
async function send(
  kinds: RouteKind[],
  request: {
    method?: string;
    firmware?: boolean;
    disableFailover?: boolean;
    cancelled?: AbortSignal;
    onSend?: () => void;
  },
  ...results: LocalHttpResult[]
) {
  let reports = 0;
  const pool = new DeviceRoutePool({ onNeeded: () => (reports += 1) });
  for (const kind of kinds) pool.update(kind, addressOf(kind));
  const sent: string[] = [];
  const { firmware, cancelled, onSend, ...fields } = request;
  const validated = validateRequest({
    sn: "MVT1",
    requestId: crypto.randomUUID(),
    path: firmware ? "/morvane/ota/v1/status" : "/things",
    ...(firmware && { service: "firmware" }),
    ...fields,
  });
  const device = { pool, lifetime: new AbortController() };
  const result = await sendDeviceRequest(device, undefined, validated, cancelled, async (_, { url }) => {
    sent.push(new URL(url).host);
    onSend?.();
    return (results.length > 1 ? results.shift() : results[0]) ?? answered;
  }).catch((error: unknown) => error);
  return { sent, reports, result };
}

const silent = { ...failed(), elapsedMs: expect.any(Number) };

test.each<[string, Parameters<typeof send>, { sent: string[]; reports: number; result: unknown }]>([
  [
    "a silent network is reported, and the tunnel answers",
    [["lan", "p2p"], {}, failed(), answered],
    { sent: ["lan", "p2p"], reports: 1, result: answered },
  ],
  [
    "a silent firmware service says nothing about the network",
    [["lan", "p2p"], { firmware: true }, failed(), answered],
    { sent: ["lan-firmware", "p2p-firmware"], reports: 0, result: answered },
  ],
  [
    "without fail-over the first silence is the result",
    [["lan", "p2p"], { disableFailover: true }, failed()],
    { sent: ["lan"], reports: 0, result: silent },
  ],
  [
    "a tunnel is tried three times, also when the cloud could be asked",
    [["lan", "p2p", "cloud"], {}, failed()],
    { sent: ["lan", "p2p", "p2p", "p2p"], reports: 1, result: silent },
  ],
  ["the cloud is tried once", [["cloud"], {}, failed()], { sent: ["cloud"], reports: 0, result: silent }],
  [
    "without another way the real failure is the result",
    [["lan"], {}, failed()],
    { sent: ["lan"], reports: 1, result: silent },
  ],
  [
    "a device that broke off its answer did answer",
    [["lan", "p2p"], {}, failed({ errorStage: "response_body" })],
    { sent: ["lan"], reports: 0, result: failed({ errorStage: "response_body" }) },
  ],
  [
    "a write that the device never saw goes on to the next way",
    [["lan", "p2p"], { method: "POST" }, unseen, answered],
    { sent: ["lan", "p2p"], reports: 1, result: answered },
  ],
  [
    "a write that the device may have seen is over",
    [["lan", "p2p"], { method: "POST" }, failed()],
    { sent: ["lan"], reports: 1, result: silent },
  ],
  [
    "nor is it sent through a tunnel again",
    [["p2p"], { method: "DELETE" }, failed()],
    { sent: ["p2p"], reports: 0, result: silent },
  ],
  ["no way at all", [[], {}], { sent: [], reports: 0, result: new DeviceRouteUnavailableError() }],
])("%s", async (_, given, expected) => {
  expect(await send(...given)).toEqual(expected);
});

test("a cancel counts even when the answer is there already", async () => {
  const cancel = new AbortController();
  const reason = new Error("cancelled");
  const { result } = await send(["lan"], { cancelled: cancel.signal, onSend: () => cancel.abort(reason) }, answered);
  expect(result).toBe(reason);
});
