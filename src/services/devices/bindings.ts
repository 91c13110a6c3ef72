import { count, filledText, isRecord, optional, or, record, text } from "#shared/readers.ts";
import { sessionKey, standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { vornAuthedQcapJSON } from "../account/index.ts";
import { bindingList, type DeviceBinding } from "./binding.ts";
import { captureDeviceNameCache, saveDeviceNameCache, withCachedDeviceName } from "./name-cache.ts";
import { mergeOwnedCloudHostRecords } from "./owned-cloud-hosts.ts";

const DEVICES = "/api/vorn/v1/devices";
const devicePath = (key: string) => `${DEVICES}/${encodeURIComponent(key)}`;

let underWay: { list: Promise<DeviceBinding[]>; session: string } | undefined;

/** The account's devices, each under the name that was given last in any window. */
export function listBindings(options: { suppressSessionExpiry?: boolean } = {}): Promise<DeviceBinding[]> {
  const list = readBindings(options);
  const end = () => {
    if (underWay?.list === list) underWay = undefined;
  };
  underWay = { list, session: sessionKey() };
  list.then(end, end);
  return list;
}

/** For those to whom a list is new enough that was asked for a moment ago. */
export const nextBindings = (): Promise<DeviceBinding[]> =>
  underWay?.session === sessionKey() ? underWay.list : listBindings();

async function readBindings({ suppressSessionExpiry = false }): Promise<DeviceBinding[]> {
  if (!tokenStorage.hasSession()) return [];
  const names = captureDeviceNameCache();
  const { check } = standingNow();
  const owner = tokenStorage.getUserSub() ?? "";
  const answer = await vornAuthedQcapJSON("GET", DEVICES, {
    query: { type: "vornnas" },
    markSessionExpiredOnAuthFailure: !suppressSessionExpiry,
  }).catch((error: unknown) => {
    throw withPath(DEVICES, error);
  });
  const bindings = await mergeOwnedCloudHostRecords(readWholeList(answer, owner));
  check();
  return bindings.map((binding) => {
    const { device_sn, device_name = "" } = binding;
    return withCachedDeviceName(binding, saveDeviceNameCache(names, device_sn, device_name) ?? device_name);
  });
}

/** A part of the list would look as if the other devices had been unbound. */
function readWholeList(answer: unknown, owner: string): DeviceBinding[] {
  const { items, total } = isRecord(answer) ? answer : {};
  const isWhole = Array.isArray(items) && (total === undefined || total === null || total === items.length);
  const bindings = isWhole ? bindingList(owner)(items) : undefined;
  if (!bindings) throw new Error("Incomplete Vorn device list");
  return bindings;
}

/** What a refused call says, whichever error class carries it. */
export const readVornEnvelopeError = record({ status: count, reason: optional(text()), message: optional(text()) });

function withPath(path: string, error: unknown): unknown {
  const refusal = readVornEnvelopeError(error);
  return refusal ? new Error(`${path} ${refusal.status}: ${refusal.message ?? ""}`, { cause: error }) : error;
}

export async function deleteExactDeviceBinding({
  id,
  device_sn,
}: Pick<DeviceBinding, "id" | "device_sn">): Promise<"deleted" | "already-gone"> {
  if (!id.trim() || !device_sn.trim()) throw new Error("DEVICE_UNBIND_BINDING_REQUIRED");
  const path = devicePath(id.trim());
  try {
    await vornAuthedQcapJSON("DELETE", path);
    return "deleted";
  } catch (error) {
    const refusal = readVornEnvelopeError(error);
    if (refusal?.status === 404 || refusal?.reason === "BINDING_NOT_FOUND") return "already-gone";
    throw withPath(`${path} DELETE`, error);
  }
}

const newBinding = record({ id: filledText(1024), deviceSn: filledText(128) });

/** Binds the device that issued the token to the signed-in account. */
export async function bindDeviceToCloudWithToken(token: string): Promise<{ id: string; deviceSn: string }> {
  const binding = newBinding(await vornAuthedQcapJSON("POST", DEVICES, { body: { device_token: token } }));
  if (!binding) throw new Error("The cloud's answer names no device");
  return binding;
}

// --- the device's public tunnel

type Limited = { timeoutMs?: number };
const limited = ({ timeoutMs }: Limited) => (timeoutMs ? { signal: AbortSignal.timeout(timeoutMs) } : {});

const tunnel = record({ enabled: (value) => value !== false, base_url: or(text(4096), "") });
const grant = record({ token: filledText(), slug: filledText(1024), base_url: or(text(4096), "") });
export type DeviceTunnelGrant = NonNullable<ReturnType<typeof grant>>;

/** Empty when the device has no usable tunnel or the cloud can't say. */
export async function getDeviceTunnelAddress(serial: string, options: Limited = {}): Promise<string> {
  const sn = serial.trim();
  if (!sn) return "";
  const answer = await vornAuthedQcapJSON("GET", `${devicePath(sn)}/tunnel`, limited(options)).catch(() => undefined);
  const { enabled, base_url } = tunnel(answer) ?? { enabled: false, base_url: "" };
  const address = base_url.trim();
  return enabled && /^https:\/\//i.test(address) ? address : "";
}

/** With the grant a device opens its tunnel. */
export async function mintDeviceTunnelGrant(serial: string, options: Limited = {}): Promise<DeviceTunnelGrant> {
  const sn = serial.trim();
  if (!sn) throw new Error("TUNNEL_DEVICE_SN_REQUIRED");
  const path = `${devicePath(sn)}/tunnel/token`;
  const minted = grant(await vornAuthedQcapJSON("POST", path, { body: {}, repeatable: true, ...limited(options) }));
  if (!minted) throw new Error("TUNNEL_GRANT_INVALID");
  return { token: minted.token.trim(), slug: minted.slug.trim(), base_url: minted.base_url.trim() };
}
