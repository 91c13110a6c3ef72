import { randomUUID } from "node:crypto";
import { CHAT_CONTRACT_HEADER, SERVER_CONTRACT_HEADER } from "#shared/chat-protocol.ts";
import { IDENTITY_PATH } from "#shared/device-proof.ts";
import { inPlaceOfAnswer } from "../http/faults.ts";
import { findRoute } from "../http/routes.ts";
import type { Incoming, Reply } from "../http/serve.ts";
import { deviceInOtherForm, hasNever, isUnheardOf } from "../other-forms.ts";
import type { JournalEntry } from "../journal.ts";
import { serveApp } from "./apps/serve-app.ts";
import { answerDav, isDavPath } from "./dav/dav.ts";
import type { Device, Endpoint, Way } from "./device.ts";
import { openEndpoints, tokenEndpoints } from "./endpoints/table.ts";
import { cutIntake, type DeviceFault, IntakeCut, withFault } from "./faults.ts";
import { gatewayRefusal, refusal } from "./replies.ts";
import { bearerOf, grantOf } from "./tokens.ts";

type Outcome = {
  reply: Reply | "cut";
  /** The operation ran, whatever the client gets to see of it. */
  executed?: boolean;
  unknown?: true;
  reason?: string;
};

const KEPT_HEADERS = ["idempotency-key", "range", "if-range", "content-type", CHAT_CONTRACT_HEADER.toLowerCase()];
const IDEMPOTENCY_MS = 10 * 60_000;
const BRIDGE = "/bridge";
const CHAT_CONTRACT_PATHS = /^\/api\/v1\/(chat\/|file\/(view|thumbnail)$)/;

/** Every HTTP request to the device passes here, whichever way it came, and leaves one line in the journal. */
export const gate = (device: Device, way: Way) => async (incoming: Incoming) => {
  const time = device.world.now();
  const bridged = device.bridge && incoming.path.startsWith(`${BRIDGE}/api/`);
  const path = bridged ? incoming.path.slice(BRIDGE.length) : incoming.path;
  let outcome: Outcome = { reply: "cut", executed: true, reason: "crashed" };
  try {
    const { method, body } = incoming;
    const { faults, world } = device;
    const fault =
      faults.take(method, incoming.path) ??
      world.cuts.take(method, incoming.path) ??
      world.refuses?.({ method, path, body });
    outcome = await underFault(device, { ...incoming, path }, bridged, fault);
    const { reply } = outcome;
    return withHeaders(
      device,
      path,
      reply === "cut" ? reply : (device.world.retold?.({ method, path }, reply) ?? reply),
    );
  } finally {
    if (outcome.executed && incoming.method !== "GET") device.onChange();
    device.world.journal.add({
      time,
      at: device.sn,
      route: way,
      method: incoming.method,
      path: incoming.path,
      ...(incoming.search && { query: incoming.search }),
      ...(outcome.reply !== "cut" && { status: outcome.reply.status }),
      executed: outcome.executed ?? false,
      ...(outcome.unknown && { unknown: true }),
      ...(outcome.reason && { reason: outcome.reason }),
      headers: keptHeaders(incoming),
    } satisfies JournalEntry);
  }
};

async function underFault(
  device: Device,
  incoming: Incoming,
  bridged: boolean,
  fault: DeviceFault | undefined,
): Promise<Outcome> {
  if (!device.power.isOn) return { reply: "cut", reason: "no power" };
  if (fault === undefined) return pass(device, incoming, bridged);
  if (fault === "reset") return { reply: "cut", reason: "reset" };
  if (fault === "reject-before-execution") return { reply: unauthorized(true), reason: "token refused" };
  if (typeof fault === "object" && "status" in fault) return { reply: fault, reason: "fault" };
  if (typeof fault === "object" && "hold" in fault) await device.world.holds.hold(fault.hold);
  if (typeof fault === "object" && "cutIntakeAfter" in fault && incoming.flowing) {
    const flowing = cutIntake(incoming.flowing, fault.cutIntakeAfter);
    return pass(device, { ...incoming, flowing }, bridged).catch((error: unknown) => {
      if (error instanceof IntakeCut) return { reply: "cut", reason: "cut" };
      throw error;
    });
  }
  const outcome = await pass(device, incoming, bridged, fault === "ignore-range");
  return { ...outcome, reply: inPlaceOfAnswer(fault) ?? withFault(outcome.reply, fault) };
}

async function pass(device: Device, incoming: Incoming, bridged: boolean, wholeFiles = false): Promise<Outcome> {
  const { path, headers, query } = incoming;
  // Who it is, a device proves also while its services start.
  const isProof = path === IDENTITY_PATH && query.has("challenge");
  if (device.services !== "up" && !isProof && !path.startsWith("/gateway/")) {
    const code = device.services === "draining" ? "DRAINING" : "UPSTREAM_UNAVAILABLE";
    return { reply: gatewayRefusal(code), reason: device.services };
  }
  if (isDavPath(path)) {
    const reply = await answerDav(device, incoming);
    return { reply, executed: reply.status < 400 };
  }
  const served = await serveApp(device, incoming);
  if (served) return { reply: served, executed: served.status < 400 };
  const asked = { path, method: incoming.method === "HEAD" ? "GET" : incoming.method };
  const open = findRoute(openEndpoints, asked);
  const found = open ?? findRoute(tokenEndpoints, asked);
  if (!found) return { reply: refusal(404, "not found", { type: "unsupported" }), unknown: true };
  if (!open && !grantOf(device, bearerOf(headers.authorization) ?? query.get("token")))
    return { reply: unauthorized(bridged), reason: "no valid token" };

  const contract = headers[CHAT_CONTRACT_HEADER.toLowerCase()];
  if (contract !== undefined && contract !== String(device.contractVersion))
    return { reply: contractMismatch(device), reason: "contract version" };

  if (device.world.knowsOnlyConfirmed && isUnheardOf(path)) return { reply: hasNever(), reason: "unheard of" };

  const run = () =>
    runEndpoint(device, found, wholeFiles ? { ...incoming, headers: { ...headers, range: undefined } } : incoming);
  const key = headers["idempotency-key"];
  return typeof key === "string" ? runOnce(device, `${incoming.method} ${path} ${key}`, run) : run();
}

async function runEndpoint(
  device: Device,
  { route, params }: { route: Endpoint; params: Record<string, string> },
  incoming: Incoming,
): Promise<Outcome & { reply: Reply }> {
  let isMalformed = false;
  const answer = async (asked: Incoming): Promise<Reply> => {
    const reply = await route.run(asked, params, device);
    isMalformed = reply === "malformed";
    return reply === "malformed" ? refusal(400, "malformed body") : reply;
  };
  const reply = device.world.otherForms ? await deviceInOtherForm(incoming, answer) : await answer(incoming);
  return isMalformed ? { reply, reason: "malformed" } : { reply, executed: reply.status < 400 };
}

/** A repeated request gets the first one's answer instead of running again. */
async function runOnce(device: Device, key: string, run: () => Promise<Outcome & { reply: Reply }>): Promise<Outcome> {
  const now = device.world.now();
  const known = device.answered.get(key);
  if (known && now - known.at < IDEMPOTENCY_MS) return { reply: await known.reply, reason: "repeated" };
  const running = run();
  const reply = running.then((outcome) => outcome.reply);
  reply.catch(() => device.answered.delete(key));
  device.answered.set(key, { at: now, reply });
  return running;
}

const unauthorized = (bridged: boolean): Reply =>
  refusal(401, "unauthorized", bridged ? { headers: { "x-morvane-auth-rejection": "before-execution" } } : {});

const contractMismatch = (device: Device): Reply => ({
  status: 409,
  json: { code: "contract_version_mismatch", server_contract_version: device.contractVersion },
});

function withHeaders(device: Device, path: string, reply: Reply | "cut"): Reply | "cut" {
  if (reply === "cut") return reply;
  const contract = CHAT_CONTRACT_PATHS.test(path) && { [SERVER_CONTRACT_HEADER]: String(device.contractVersion) };
  const ids = { "x-request-id": randomUUID(), "x-trace-id": randomUUID() };
  const date = new Date(device.world.now()).toUTCString();
  return { ...reply, headers: { ...reply.headers, ...contract, ...ids, date } };
}

function keptHeaders(incoming: Incoming): Record<string, string> {
  const kept = KEPT_HEADERS.map((name) => [name, incoming.headers[name]] as const);
  return Object.fromEntries(kept.filter((entry): entry is [string, string] => typeof entry[1] === "string"));
}
