import { finite, isRecord, list, matching, record, text } from "#shared/readers.ts";
import { bytesToHex, cloudClockAhead, sha256 } from "#src/utils/qcap/index.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { storage } from "#src/utils/storage/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/keys.ts";
import { isApiError } from "../account/index.ts";
import { cloudRequest } from "./cloud-request.ts";

const POPUP = "/v1/api/notifications/cloud-host-popup";
const LIMIT = 200;
const STAGES = ["expiry_day1", "expiry_day3"];
const SHOWN_KINDS = [
  "cloud_host.expiring_strong",
  "cloud_host.expired",
  "cloud_host.deletion_warning",
  "cloud_host.cleared",
  "cloud_host.renewal_failed",
  "cloud_host.action_required",
];

/** Something that the owner of a rented device has to know. */
export type CloudHostNotice = {
  id: string;
  instanceId: string;
  deviceSn: string;
  /** "paid", or "redeem" for a device that came with a code. */
  source: string;
  kind: string;
  stage: string;
  expiresAt: string;
  retentionUntil: string;
};

export function parseCloudHostPopupNotice(value: unknown): CloudHostNotice | undefined {
  const fields = isRecord(value) ? value : {};
  const inner = (name: string) => (isRecord(fields[name]) ? fields[name] : {});
  const [payload, template, target] = [inner("payload"), inner("template_params"), inner("target")];
  const said = (from: Record<string, unknown>, name: string) => text(400)(from[name]) ?? "";
  const parameters = isRecord(target["params"]) ? target["params"] : {};
  const notice = {
    id: said(fields, "id"),
    instanceId: said(parameters, "instance_id"),
    deviceSn: said(template, "device_sn") || said(fields, "device_sn"),
    source: said(payload, "source"),
    kind: said(fields, "kind"),
    stage: said(payload, "stage"),
    expiresAt: said(template, "expires_at"),
    retentionUntil: said(template, "retention_until"),
  };
  const { kind, source } = notice;
  const isNews = payload["popup"] === true && !fields["read_at"] && !fields["resolved_at"];
  const isKnown = SHOWN_KINDS.includes(kind) || (kind === "cloud_host.retained" && source === "redeem");
  const names = kind === "cloud_host.cleared" ? notice.deviceSn : notice.instanceId;
  return notice.id && isNews && isKnown && names ? notice : undefined;
}

const claim = record({ notification_id: text(400), claim_id: text(400) });

/** The right to show one warning; no other window gets it meanwhile. */
export async function claimCloudHostPopup(signal?: AbortSignal): Promise<{ id: string; claimId: string } | undefined> {
  const answer = await cloudRequest(`${POPUP}/claim`, { method: "POST", signal });
  if (answer === undefined || answer === null) return undefined;
  const { notification_id: id, claim_id: claimId } = claim(answer) ?? {};
  if (!id || !claimId) throw new Error("INVALID_CLOUD_POPUP_CLAIM");
  return { id, claimId };
}

export async function fetchCloudHostPopupNotice(
  id: string,
  signal?: AbortSignal,
): Promise<CloudHostNotice | undefined> {
  try {
    const answer = await cloudRequest(`${POPUP}/${encodeURIComponent(id)}`, { signal });
    if (isRecord(answer) && answer["id"] !== id) throw new Error("CLOUD_POPUP_ID_MISMATCH");
    return parseCloudHostPopupNotice(answer);
  } catch (error) {
    if (isApiError(error) && error.status === 404) return undefined;
    throw error;
  }
}

export const tellPopupShown = (claimId: string): Promise<unknown> =>
  cloudRequest(`${POPUP}/shown`, { method: "POST", body: { claim_id: claimId } });

const receipt = record({ key: matching(/^[0-9a-f]{64}$/), expiresAt: finite });
type Receipt = NonNullable<ReturnType<typeof receipt>>;
/** Also serves where nothing can be stored. */
const kept = new Map<string, Receipt>();
const cloudNow = () => Date.now() + cloudClockAhead() * 1000;

function receipts(now: number): Receipt[] {
  const stored = storage.readObject(STORAGE_KEYS.cloudExpiryReceipts);
  const all = new Map((stored.kind === "ok" ? (list(receipt)(stored.value) ?? []) : []).map((one) => [one.key, one]));
  for (const one of kept.values()) all.set(one.key, one);
  return [...all.values()].filter(({ expiresAt }) => expiresAt > now).slice(-LIMIT);
}

/** The same stage of the same end. A renewal moves the end, so the next one warns again. */
async function identityOf(owner: string, notice: CloudHostNotice): Promise<Receipt | undefined> {
  const expiresAt = Date.parse(notice.expiresAt);
  if (!owner || !notice.instanceId || !STAGES.includes(notice.stage) || Number.isNaN(expiresAt)) return undefined;
  const parts = [getRegion(), owner, notice.instanceId, notice.source, expiresAt, notice.stage];
  return { key: bytesToHex(await sha256(new TextEncoder().encode(JSON.stringify(parts)))), expiresAt };
}

export async function isCloudExpirySeen(owner: string, notice: CloudHostNotice): Promise<boolean> {
  const identity = await identityOf(owner, notice);
  return receipts(cloudNow()).some(({ key }) => key === identity?.key);
}

/** The user has closed the warning, so this computer doesn't show it again. */
export async function markCloudExpirySeen(owner: string, notice: CloudHostNotice, now = cloudNow()): Promise<void> {
  const identity = await identityOf(owner, notice);
  if (!identity || identity.expiresAt <= now) return;
  kept.set(identity.key, identity);
  storage.setObject(STORAGE_KEYS.cloudExpiryReceipts, receipts(now));
}
