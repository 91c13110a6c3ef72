import { fromBase64Url } from "#shared/base64.ts";
import { constant, filledText, from, optional, readJson, record, whole, within, type ReadBy } from "#shared/readers.ts";

/** The most characters of a token, and of its claims. */
export const LONGEST_TOKEN = 8192;

const claims = record({
  tokenType: from("token_type", constant("cloud")),
  grantId: from("planner_grant_id", filledText(64)),
  authGeneration: from("planner_auth_generation", within(1, Number.MAX_SAFE_INTEGER)),
  appInstanceId: from("planner_app_instance_id", filledText(128)),
  deviceSn: from("planner_device_sn", filledText(128)),
  /** Unix seconds. */
  expiresAt: optional(whole, "exp"),
});
export type PlannerGrantClaims = Omit<ReadBy<typeof claims>, "tokenType">;

/** What a device token says about itself. Only the device can tell whether it is genuine. */
export function parsePlannerGrantClaims(token: unknown): PlannerGrantClaims | undefined {
  if (typeof token !== "string" || token.length > LONGEST_TOKEN) return undefined;
  const parts = token.split(".");
  const body = parts[1] ?? "";
  const bytes = parts.length === 3 && /^[\w-]+$/.test(body) ? fromBase64Url(body) : undefined;
  const read = bytes && readJson(new TextDecoder().decode(bytes), claims);
  if (!read) return undefined;
  const { tokenType: _, ...rest } = read;
  return rest;
}
