import { IDENTITY_PATH, identityQuestion, isProven } from "#shared/device-proof.ts";
import { snKey, snMatches } from "#shared/device-serial.ts";
import { constant, isRecord, optional, readJson, record, text, wholeList } from "#shared/readers.ts";
import { identityKeyOf } from "#src/services/account/index.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";
import { dataOf } from "./answer.ts";
import { type ClientAddress, routed } from "./device-address.ts";
import { OtherDeviceError } from "./errors.ts";

const PROBE_MS = 3000;

type ProbeOptions = { timeoutMs?: number | undefined };

/** "gateway_only": the device is there, but its services are still starting. */
export type GatewayReadiness = "ready" | "gateway_only" | "unreachable";

const stillStarting = record({ error: record({ code: constant("UPSTREAM_UNAVAILABLE") }) });

export async function probeGatewayReadiness(
  client: ClientAddress,
  { timeoutMs = PROBE_MS }: ProbeOptions = {},
): Promise<GatewayReadiness> {
  const result = await localHttp({ ...routed(client, "/health"), timeoutMs });
  if (!result.ok) return "unreachable";
  if (result.status === 200) return "ready";
  return result.status === 503 && readJson(result.body, stillStarting) ? "gateway_only" : "unreachable";
}

export const capabilityList = record({ capabilities: wholeList(text(128), 64) });

export type CapabilityOptions = ProbeOptions & {
  /** An older device that names no capabilities has none. */
  allowLegacyHealth?: boolean;
  /** A damaged list fails instead of being read as far as possible. */
  strict?: boolean;
};

/** Reads the capabilities out of a device's answer to "/health". */
export function capabilitiesIn(health: unknown, { allowLegacyHealth, strict }: CapabilityOptions = {}): string[] {
  const sent = isRecord(health) ? health["capabilities"] : undefined;
  const isLegacy = isRecord(health) && health["status"] === "ok" && !("capabilities" in health);
  if (allowLegacyHealth && isLegacy) return [];
  if (!strict) return Array.isArray(sent) ? sent.filter((name) => typeof name === "string") : [];
  const read = capabilityList(health);
  if (!read) throw new Error("runtime_capabilities_unknown");
  return read.capabilities;
}

const identity = record({ device_sn: text(256), proof: optional(text(256)) });

/**
 * Who answers at the client's address; an empty serial number when it doesn't say. Whoever only repeats the number of a
 * device that can prove more is another one. The ways of the host have been proven there.
 */
export async function fetchIdentity(
  client: ClientAddress,
  { timeoutMs = PROBE_MS }: ProbeOptions = {},
): Promise<{ sn: string }> {
  const key = client.managed ? undefined : identityKeyOf(client.deviceSn);
  const { path, question } = identityQuestion(snKey(client.deviceSn), client.baseUrl);
  const result = await localHttp({ ...routed(client, key ? path : IDENTITY_PATH), timeoutMs, maxBytes: 65_536 });
  const { device_sn: sn = "", proof } = identity(dataOf(result)) ?? {};
  if (key && snMatches(sn, client.deviceSn) && !(await isProven(question, key, proof))) throw new OtherDeviceError(sn);
  return { sn };
}
