import { randomInt, randomUUID } from "node:crypto";
import { flag, oneOf, optional, record } from "#shared/readers.ts";
import { noBody } from "../http/routes.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, signedDeviceBearer } from "./families.ts";
import type { Account } from "./state.ts";

const HOURS = { "1h": 1, "3h": 3, "8h": 8, "30h": 30 } as const;
type Door = { id: string; sn: string; code: string; sudo: boolean; from: number; until: number };

/** Open doors for the makers' support. They don't outlive the cloud's process. */
const doors = new WeakMap<Cloud, Map<string, Door>>();

function doorsOf(cloud: Cloud): Map<string, Door> {
  const known = doors.get(cloud) ?? new Map<string, Door>();
  doors.set(cloud, known);
  for (const [sn, { until }] of known) if (until <= cloud.now()) known.delete(sn);
  return known;
}

const iso = (seconds: number) => new Date(seconds * 1000).toISOString();
const shown = ({ id, code, sudo, from, until }: Door) => ({
  session_id: id,
  status: "active",
  created_at: iso(from),
  expires_at: iso(until),
  auth_code: code,
  auth_code_masked: `${code.slice(0, 2)}** ****`,
  sudo_enabled: sudo,
});

/** Only devices of the account's own that stand in a home have such a door. */
function own(cloud: Cloud, account: Account, sn: string): string {
  return cloud.devices.require(account, "sn", sn).sn;
}

const path = "/agent/v1/api/devices/:sn/remote-assistance/session";

export const remoteAssistance = family(signedDeviceBearer, gatewayEnvelope, (route) => [
  route("GET", path, noBody, ({ params }, { cloud, account }) => {
    const door = doorsOf(cloud).get(own(cloud, account, params.sn));
    return door ? shown(door) : { status: "disabled" };
  }),
  route(
    "POST",
    path,
    record({ duration: oneOf("1h", "3h", "8h", "30h"), sudo_enabled: optional(flag) }),
    ({ params, body }, { cloud, account }) => {
      const sn = own(cloud, account, params.sn);
      if (doorsOf(cloud).has(sn)) throw new Refusal("conflict", "ALREADY_ENABLED");
      const from = cloud.now();
      const code = `${randomInt(1000, 10_000)} ${randomInt(1000, 10_000)}`;
      const until = from + HOURS[body.duration] * 3600;
      const door = { id: randomUUID(), sn, code, sudo: body.sudo_enabled ?? false, from, until };
      doorsOf(cloud).set(sn, door);
      return shown(door);
    },
  ),
  route("DELETE", `${path}/:id`, noBody, ({ params }, { cloud, account }) => {
    const sn = own(cloud, account, params.sn);
    if (doorsOf(cloud).get(sn)?.id !== params.id) throw new Refusal("not_found", "SESSION_NOT_FOUND");
    doorsOf(cloud).delete(sn);
    return { session_id: params.id, status: "revoked" };
  }),
]);
