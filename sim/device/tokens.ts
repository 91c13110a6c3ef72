import { randomBytes, randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { type Device, keptFor } from "./device.ts";

const LIFE_S = 3600;

/** What a client got for its cloud bearer. Its secret revokes it without any other credential. */
export type Grant = {
  id: string;
  secret: string;
  generation: number;
  subject: string;
  appInstance: string;
  expiresAt: number;
  revoked: boolean;
};

const grantsOf = keptFor(() => ({
  byToken: new BoundedMap<string, Grant>(1000),
  byId: new BoundedMap<string, Grant>(1000),
  generation: 0,
}));

export function issueToken(device: Device, subject: string, appInstance: string): { token: string; grant: Grant } {
  const grants = grantsOf(device);
  const grant: Grant = {
    id: `grant-${randomUUID()}`,
    secret: randomBytes(24).toString("base64url"),
    generation: ++grants.generation,
    subject,
    appInstance,
    expiresAt: Math.floor(device.world.now() / 1000) + LIFE_S,
    revoked: false,
  };
  // Clients read the claims; the device itself knows its tokens by heart.
  const claims = {
    token_type: "cloud",
    planner_grant_id: grant.id,
    planner_auth_generation: grant.generation,
    planner_app_instance_id: appInstance,
    planner_device_sn: device.sn,
    exp: grant.expiresAt,
  };
  const token = [{ alg: "HS256", typ: "JWT" }, claims]
    .map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"))
    .concat(randomBytes(32).toString("base64url"))
    .join(".");
  grants.byToken.set(token, grant);
  grants.byId.set(grant.id, grant);
  return { token, grant };
}

/** The grant behind a token that still holds. */
export function grantOf(device: Device, token: string | undefined | null): Grant | undefined {
  const grant = grantsOf(device).byToken.get(token ?? "");
  return grant && !grant.revoked && grant.expiresAt > device.world.now() / 1000 ? grant : undefined;
}

/** As when the device is unbound: it lets nobody in who was let in before. */
export function revokeAllGrants(device: Device): void {
  for (const grant of grantsOf(device).byId.values()) grant.revoked = true;
}

/** False for a wrong secret. What the device doesn't know any more is as good as revoked. */
export function revokeGrant(device: Device, id: string, secret: string): boolean {
  const grant = grantsOf(device).byId.get(id);
  if (grant && grant.secret !== secret) return false;
  if (grant) grant.revoked = true;
  return true;
}

export const bearerOf = (header: string | string[] | undefined): string | undefined =>
  typeof header === "string" ? /^Bearer (.+)$/i.exec(header)?.[1] : undefined;
