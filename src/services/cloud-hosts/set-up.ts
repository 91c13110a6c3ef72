import { finite, isRecord, text } from "#shared/readers.ts";
import { ApiError } from "../account/index.ts";
import { cloudRequest } from "./cloud-request.ts";
import { type OwnedCloudHost, parseOwnedCloudHost } from "./owned-hosts.ts";

const BASE = "/v1/api/cloudhost";

/** What a code gives. */
export type CloudHostSpec = {
  code: string;
  displayName: string;
  cpuCores: number;
  memoryGb: number;
  storageGb: number;
  inStock: boolean;
};

export function parseSpec(value: unknown): CloudHostSpec {
  const fields = isRecord(value) ? value : {};
  const said = (name: string) => text(400)(fields[name]) ?? "";
  const number = (name: string) => finite(fields[name]) ?? 0;
  return {
    code: said("code"),
    displayName: said("display_name") || said("display_name_en"),
    cpuCores: number("cpu_cores"),
    memoryGb: number("memory_gb"),
    storageGb: number("storage_gb"),
    inStock: fields["in_stock"] !== false,
  };
}

const STATUS = ["provisioning", "ready", "failed"] as const;
const STEPS = ["deviceInfo", "createHost", "initializeHost", "startServices", "ready"] as const;

/** A device while it is being set up. */
export type OnboardingCloudHost = Omit<OwnedCloudHost, "status"> & {
  id?: string;
  status?: (typeof STATUS)[number];
  provisionStep?: (typeof STEPS)[number];
};

export function parseOnboardingCloudHost(value: unknown): OnboardingCloudHost {
  const fields = isRecord(value) ? value : {};
  const first = (...names: string[]) => names.map((name) => text(400)(fields[name])).find(Boolean);
  const { deviceSn = "", cloudHost, cloudPort } = parseOwnedCloudHost(value) ?? {};
  const id = first("id", "instance_id", "instanceId");
  const status = STATUS.find((known) => known === first("status", "provision_status", "provisionStatus"));
  const provisionStep = STEPS.find((known) => known === first("provision_step", "provisionStep"));
  return {
    deviceSn,
    ...(cloudHost && { cloudHost }),
    ...(cloudPort && { cloudPort }),
    ...(id && { id }),
    ...(status && { status }),
    ...(provisionStep && { provisionStep }),
  };
}

export const fetchOnboardingCloudHost = async (id: string, signal?: AbortSignal): Promise<OnboardingCloudHost> =>
  parseOnboardingCloudHost(await cloudRequest(`${BASE}/hosts/${encodeURIComponent(id)}`, { signal }));

/** What is paid belongs to the account by its subscription, and the cloud tells of it only there. */
export async function fetchPaidCloudHost(subscriptionId: string, signal?: AbortSignal): Promise<OnboardingCloudHost> {
  const told = await cloudRequest(`${BASE}/subscriptions/${encodeURIComponent(subscriptionId)}`, { signal });
  return parseOnboardingCloudHost(isRecord(told) ? { ...told, status: told["resource_status"] } : undefined);
}

/** Sets it up anew after that has failed. */
export const retryCloudHost = async (id: string, signal?: AbortSignal): Promise<void> => {
  await cloudRequest(`${BASE}/hosts/${encodeURIComponent(id)}/retry`, { method: "POST", signal });
};

export const verifyCloudHostCode = async (code: string, signal?: AbortSignal): Promise<CloudHostSpec> =>
  parseSpec(await cloudRequest(`${BASE}/codes/verify`, { method: "POST", body: { code }, signal }));

/** The same code gives the same account the same device, so it is sent once more when no answer came. */
export async function redeemCloudHostCode(code: string, signal?: AbortSignal): Promise<OnboardingCloudHost> {
  const ask = () => cloudRequest(`${BASE}/codes/redeem`, { method: "POST", body: { code }, signal });
  const answer = await ask().catch((error: unknown) => {
    signal?.throwIfAborted();
    if (error instanceof ApiError && error.status < 500) throw error;
    return ask();
  });
  return parseOnboardingCloudHost(answer);
}
