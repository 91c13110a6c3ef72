import { constant, filledText, isRecord, matching, nullable, record } from "./readers.ts";

/** Newer forms of single device features. A device names the set that it serves by a manifest revision. */
export const REPLACEMENT_CONTRACTS = [
  "file.semantic-search.v1",
  "file.recent-activity.v1",
  "file.path-access.v1",
  "file.bookmarks.v1",
  "chat.session-clear.v1",
] as const;
export type ReplacementContract = (typeof REPLACEMENT_CONTRACTS)[number];

export type AcceptedProfiles = Readonly<Record<string, readonly ReplacementContract[]>>;

/** The manifest revisions that this build knows. */
export const ACCEPTED_PROFILES: AcceptedProfiles = { "2026.12": REPLACEMENT_CONTRACTS };

/** What this build itself is ready to use. */
export const READY_CONTRACTS: ReadonlySet<ReplacementContract> = new Set(REPLACEMENT_CONTRACTS);

/** What a gateway's answer says of the device's web service. Not every gateway uses the device's envelope. */
export function announcedWebService(answer: unknown): unknown {
  if (!isRecord(answer) || (answer["code"] !== undefined && answer["code"] !== 200)) return undefined;
  const data = "data" in answer ? answer["data"] : answer;
  return isRecord(data) ? data["agent_bridge"] : undefined;
}

const announcement = record({ v1: constant(true), prefix: constant("/bridge") });
const readiness = record({
  schema: constant(1),
  instance_id: matching(/^[\w.:-]{1,128}$/),
  base_v1_ready: constant(true),
  auth_mode: constant("gateway"),
  manifest_revision: nullable(filledText(128)),
});

/** Whether a device's gateway offers its web service in a form that this build can use. */
export function isNegotiatedDeviceWebServiceCapability(value: unknown, accepted = ACCEPTED_PROFILES): boolean {
  if (!isRecord(value) || !announcement(value)) return false;
  // The oldest ones announce no more than that they are there.
  const isBare = !["schema", "instance_id", "base_v1_ready", "auth_mode", "manifest_revision"].some(
    (name) => value[name] !== undefined,
  );
  const ready = readiness(value);
  return (
    isBare ||
    (ready !== undefined && (ready.manifest_revision === null || Object.hasOwn(accepted, ready.manifest_revision)))
  );
}

/** Whether the device serves the contract, whatever this build is ready to send. */
export function replacementContractObserved(
  value: unknown,
  contract: string,
  accepted: AcceptedProfiles = ACCEPTED_PROFILES,
): boolean {
  if (!isNegotiatedDeviceWebServiceCapability(value, accepted)) return false;
  const revision = readiness(value)?.manifest_revision;
  const served: readonly string[] = (revision && Object.hasOwn(accepted, revision) && accepted[revision]) || [];
  return served.includes(contract);
}

export const replacementContractEligible = (value: unknown, contract: ReplacementContract): boolean =>
  READY_CONTRACTS.has(contract) && replacementContractObserved(value, contract);
