import { finite, isRecord, list, matching, record, text } from "#shared/readers.ts";
import { bytesToHex, cloudClockAhead, sha256 } from "#src/utils/qcap/index.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { storage } from "#src/utils/storage/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/keys.ts";
import { isApiError } from "../account/index.ts";
import { cloudRequest } from "./cloud-request.ts";
import type { ManagedCloudHost } from "./records.ts";

const NOTICES = "/v1/api/notifications";
const POPUP = `${NOTICES}/cloud-host-popup`;
const PAGE = 20;
const DAY_MS = 86_400_000;
/** Where the cloud names no date of its own. */
const KEPT_FOR_MS = 7 * DAY_MS;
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

/** What a notice is about, which decides what is said and what can be done. */
export type CloudNoticeTopic =
  | "trial"
  | "expiring"
  | "retained"
  | "deletionWarning"
  | "clearing"
  | "cleared"
  | "renewalFailed"
  | "actionRequired"
  | "unknown";

export function cloudNoticeCopyKey({ kind, source }: Pick<CloudHostNotice, "kind" | "source">): CloudNoticeTopic {
  if (kind === "cloud_host.expiring_light" || kind === "cloud_host.expiring_strong")
    return source === "redeem" ? "trial" : "expiring";
  return TOPICS[kind] ?? "unknown";
}
const TOPICS: Partial<Record<string, CloudNoticeTopic>> = {
  "cloud_host.expired": "retained",
  "cloud_host.retained": "retained",
  "cloud_host.deletion_warning": "deletionWarning",
  "cloud_host.clearing": "clearing",
  "cloud_host.cleared": "cleared",
  "cloud_host.renewal_failed": "renewalFailed",
  "cloud_host.action_required": "actionRequired",
};

/** A notice as the list has it; undefined for one that isn't about a rented device. */
function parseCloudNotice(value: unknown): CloudHostNotice | undefined {
  const row = isRecord(value) ? value : {};
  const fields = isRecord(row["notice"]) ? row["notice"] : {};
  const said = (name: string) => text(400)(fields[name]) ?? "";
  const notice = {
    id: text(400)(row["id"]) ?? "",
    instanceId: said("instance_id"),
    deviceSn: said("device_sn"),
    source: said("source"),
    kind: said("kind"),
    stage: said("stage"),
    expiresAt: said("expires_at"),
    retentionUntil: said("retention_until"),
  };
  const isMeant = row["active"] === true && notice.kind.startsWith("cloud_host.");
  return isMeant && notice.id && notice.instanceId ? notice : undefined;
}

/** What there is to know of the account's rented devices now, also what was read already. */
export async function listCloudHostNotices(signal?: AbortSignal): Promise<CloudHostNotice[]> {
  const answer = await cloudRequest(`${NOTICES}/cloud-host?limit=${PAGE}&offset=0`, { signal });
  const items = isRecord(answer) ? answer["items"] : undefined;
  if (!Array.isArray(items)) throw new Error("INVALID_CLOUD_NOTICES");
  return items
    .slice(0, PAGE)
    .map(parseCloudNotice)
    .filter((notice) => notice !== undefined);
}

function cloudExpiryStage(expiresAt: string, now: number): string | undefined {
  const left = Date.parse(expiresAt) - now;
  if (!(left > 0)) return undefined;
  return left < DAY_MS ? "expiry_day1" : left < 3 * DAY_MS ? "expiry_day3" : undefined;
}

/** What was said of an end that a payment has moved since isn't true any more. */
export const isAboutTerm = ({ expiresAt }: CloudHostNotice, { expiresAt: end = "" }: ManagedCloudHost): boolean =>
  !(Math.abs(Date.parse(expiresAt) - Date.parse(end)) >= DAY_MS);

/** Until when all that lies on a device is kept once its rent has ended; empty where nobody can tell. */
export function cloudRetentionDeadline({ expiresAt = "", graceUntil = "" }: ManagedCloudHost): string {
  const [end, kept] = [Date.parse(expiresAt), Date.parse(graceUntil)];
  if (!Number.isNaN(kept) && !(kept < end)) return graceUntil;
  return graceUntil || Number.isNaN(end) ? "" : new Date(end + KEPT_FOR_MS).toISOString();
}

/** The warning that a device's own record gives, also where the cloud hasn't sent one. */
export function cloudExpiryNotice(host: ManagedCloudHost, now: number): CloudHostNotice | undefined {
  const { instanceId, deviceSn, source, status, resourceStatus, expiresAt = "" } = host;
  const stage = cloudExpiryStage(expiresAt, now);
  const runs = resourceStatus === "ready" && (!status || status === "active");
  const isKnown = instanceId && deviceSn && (source === "redeem" || source === "paid");
  if (!stage || !isKnown || !runs || host.autoRenew || host.refundPending) return undefined;
  return {
    id: `inventory:${instanceId}`,
    instanceId,
    deviceSn,
    source,
    kind: "cloud_host.expiring_strong",
    stage,
    expiresAt,
    retentionUntil: cloudRetentionDeadline(host),
  };
}

const claim = record({ notification_id: text(400), claim_id: text(400) });

/** The right to show one warning; no other window gets it meanwhile. */
async function claimCloudHostPopup(signal?: AbortSignal): Promise<{ id: string; claimId: string } | undefined> {
  const answer = await cloudRequest(`${POPUP}/claim`, { method: "POST", signal });
  if (answer === undefined || answer === null) return undefined;
  const { notification_id: id, claim_id: claimId } = claim(answer) ?? {};
  if (!id || !claimId) throw new Error("INVALID_CLOUD_POPUP_CLAIM");
  return { id, claimId };
}

async function fetchCloudHostPopupNotice(id: string, signal?: AbortSignal): Promise<CloudHostNotice | undefined> {
  try {
    const answer = await cloudRequest(`${NOTICES}/${encodeURIComponent(id)}`, { signal });
    if (isRecord(answer) && answer["id"] !== id) throw new Error("CLOUD_POPUP_ID_MISMATCH");
    return parseCloudHostPopupNotice(answer);
  } catch (error) {
    if (isApiError(error) && error.status === 404) return undefined;
    throw error;
  }
}

export const tellPopupShown = (claimId: string): Promise<unknown> =>
  cloudRequest(`${POPUP}/shown`, { method: "POST", body: { claim_id: claimId } });

/** A warning that is due and that the user hasn't seen on this computer. */
export async function nextCloudHostNotice(
  owner: string,
  signal?: AbortSignal,
): Promise<{ notice: CloudHostNotice; claimId: string } | undefined> {
  const claimed = await claimCloudHostPopup(signal);
  const notice = claimed && (await fetchCloudHostPopupNotice(claimed.id, signal));
  if (!claimed || !notice) return undefined;
  if (!(await isCloudExpirySeen(owner, notice))) return { notice, claimId: claimed.claimId };
  await tellPopupShown(claimed.claimId);
  return undefined;
}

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
  const isSold = notice.source === "redeem" || notice.source === "paid";
  if (!owner || !isSold || !notice.instanceId || !STAGES.includes(notice.stage) || Number.isNaN(expiresAt))
    return undefined;
  const parts = [getRegion(), owner, notice.instanceId, notice.source, expiresAt, notice.stage];
  return { key: bytesToHex(await sha256(new TextEncoder().encode(JSON.stringify(parts)))), expiresAt };
}

async function isCloudExpirySeen(owner: string, notice: CloudHostNotice): Promise<boolean> {
  const identity = await identityOf(owner, notice);
  return receipts(cloudNow()).some(({ key }) => key === identity?.key);
}

/** The user has closed the warning, so this computer doesn't show it again. */
export async function markCloudExpirySeen(owner: string, notice: CloudHostNotice, now = cloudNow()): Promise<void> {
  const identity = await identityOf(owner, notice);
  if (!identity || identity.expiresAt <= now) return;
  kept.set(identity.key, identity);
  storage.keep(STORAGE_KEYS.cloudExpiryReceipts, receipts(now));
}
