import { isRecord } from "#shared/readers.ts";
import { cut } from "#shared/cut.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { privateAddress } from "#src/utils/private-address.ts";

const PAIR_PATH = "/api/v1/voice-terminal/v1/pair";
const MOST_ADDRESSES = 4;
const LONGEST_ADDRESS = 256;
const STATES = ["online", "offline", "pairing"] as const;

/** A speaker with a microphone, through which the user talks with an agent. */
export type VoiceEndpoint = {
  endpoint_id: string;
  display_name: string;
  state: (typeof STATES)[number] | "unknown";
  software_muted: boolean;
  physical_muted: boolean;
  default_agent_id: string;
  capabilities: string[];
  firmware_version?: string;
  last_seen_at?: string;
};

const asText = (value: unknown, most: number): string =>
  ["string", "number", "boolean"].includes(typeof value) ? cut(String(value).trim(), most) : "";

export function normalizeEndpoint(value: unknown): VoiceEndpoint {
  const row = isRecord(value) ? value : {};
  const words = Array.isArray(row["capabilities"]) ? row["capabilities"] : [];
  const known = words.flatMap((word) => (typeof word === "string" ? cut(word.trim(), 64) || [] : []));
  const { firmware_version: firmware, last_seen_at: seen } = row;
  return {
    endpoint_id: asText(row["endpoint_id"], 128),
    display_name: asText(row["display_name"], 80),
    state: STATES.find((state) => state === row["state"]) ?? "unknown",
    software_muted: row["software_muted"] === true,
    physical_muted: row["physical_muted"] === true,
    default_agent_id: asText(row["default_agent_id"], 128),
    capabilities: [...new Set(known)].slice(0, 16),
    ...(typeof firmware === "string" && { firmware_version: cut(firmware, 64) }),
    ...(typeof seen === "string" && { last_seen_at: cut(seen, 64) }),
  };
}

export async function listVoiceEndpoints(client: Pick<LocalServerClient, "listVoiceEndpoints">) {
  const answer = await client.listVoiceEndpoints();
  const rows = isRecord(answer) && Array.isArray(answer["endpoints"]) ? answer["endpoints"] : [];
  return rows.map(normalizeEndpoint).filter(({ endpoint_id }) => endpoint_id);
}

/** An address of the home's own network under which speakers pair, in its plain form. */
export function normalizePairingEndpoint(value: unknown): string | undefined {
  if (typeof value !== "string" || value.length > LONGEST_ADDRESS) return undefined;
  const url = URL.parse(value);
  // The reader of addresses writes hosts in other spellings, too: only four plain numbers are meant.
  const host = /^http:\/\/([\d.]+):\d+\//i.exec(value.trim())?.[1];
  const address = host && privateAddress(host);
  if (!url || !address || url.protocol !== "http:" || url.username || url.password) return undefined;
  const isPair = url.port !== "" && url.pathname === PAIR_PATH && !url.search && !url.hash && !/[?#]$/.test(value);
  return isPair ? `http://${address}:${url.port}${PAIR_PATH}` : undefined;
}

export type VoicePairingSession = {
  pairing_session_id: string;
  pairing_endpoints: string[];
  state: "open";
  expires_at: string;
};

/** Lets one speaker join for a few minutes. */
export async function createVoicePairingSession(
  client: Pick<LocalServerClient, "openVoicePairing">,
  agentId: string,
): Promise<VoicePairingSession> {
  const answer = await client.openVoicePairing(agentId);
  const row = isRecord(answer) ? answer : {};
  const pairing_session_id = asText(row["pairing_session_id"], 128);
  const addresses = Array.isArray(row["pairing_endpoints"]) ? row["pairing_endpoints"] : [];
  const usable = addresses.flatMap((address) => normalizePairingEndpoint(address) ?? []);
  const pairing_endpoints = [...new Set(usable)].slice(0, MOST_ADDRESSES);
  const expires_at = asText(row["expires_at"], 64);
  if (
    !/^vp_[0-9a-f]{32}$/.test(pairing_session_id) ||
    !pairing_endpoints.length ||
    Number.isNaN(Date.parse(expires_at))
  )
    throw new Error("invalid_voice_pairing_response");
  return { pairing_session_id, pairing_endpoints, state: "open", expires_at };
}

/** What a speaker reads from the screen. */
export const voiceTerminalPairingPayload = (code: string, addresses: readonly unknown[] = []): string =>
  [
    `morvane-voice-terminal://pair/v1?code=${encodeURIComponent(code)}`,
    ...addresses
      .slice(0, MOST_ADDRESSES)
      .flatMap((address) =>
        typeof address === "string" && address.length <= LONGEST_ADDRESS
          ? `endpoint=${encodeURIComponent(address)}`
          : [],
      ),
  ].join("&");

export const updateVoiceEndpoint = async (
  client: Pick<LocalServerClient, "renameVoiceEndpoint">,
  { endpoint_id, default_agent_id }: VoiceEndpoint,
  display_name: string,
): Promise<VoiceEndpoint> =>
  normalizeEndpoint(await client.renameVoiceEndpoint(endpoint_id, { display_name, default_agent_id }));
