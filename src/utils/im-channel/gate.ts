import type { ChannelSummary, ChannelSummaryRow } from "./channel.ts";
import { channelKindsMatch } from "./kinds.ts";
import { type ChannelRegion, isPlatformAvailableInRegion, type PlatformConfig } from "./platforms.ts";

/** Whether a new channel may be made on a messenger. */
export type SetupGate =
  | "allowed"
  | "backend-missing"
  | "blocked"
  | "explicit-region-blocked"
  | "region-blocked"
  | "region-unknown";

/** A device that lists all its channels, or an older one that only tells about one agent. */
export type RowSource = "device" | "legacy-summary";

export type GateContext = {
  source: RowSource;
  /** Whether the device itself says what may be written. */
  regionWriteGuarded: boolean;
  region: ChannelRegion;
};

function resolveChannelRegion(region: string | undefined): ChannelRegion {
  const word = region?.trim().toLowerCase();
  return word === "cn" || word === "intl" ? word : "unknown";
}

/** What a device's summary says of all messengers alike. */
export const gateContextOf = ({ region, channels }: ChannelSummary, source: RowSource): GateContext => ({
  source,
  region: resolveChannelRegion(region),
  regionWriteGuarded: channels.some(hasExplicitWriteGate),
});

const hasExplicitWriteGate = ({ write_allowed: allowed }: ChannelSummaryRow): boolean => allowed !== undefined;
const blocksWrite = (row: ChannelSummaryRow) => row.backend_supported === false || row.write_allowed === false;

export function isNewChannelAllowed(
  platform: PlatformConfig,
  { region, regionWriteGuarded }: Omit<GateContext, "source">,
): boolean {
  if (region === "unknown" || platform.crossRegionSetupAllowed) return true;
  if (platform.regions?.length === 1 && !regionWriteGuarded) return false;
  return isPlatformAvailableInRegion(platform, region);
}

/** The one answer that lists, clicks and the last check before a write go by. */
export function channelSetupGate(
  platform: PlatformConfig,
  row: ChannelSummaryRow | undefined,
  context: GateContext,
): SetupGate {
  if (!row) return "backend-missing";
  const { backend_supported: backend, write_allowed: allowed, write_reason: reason } = row;
  // Older devices blocked by region what works everywhere by now.
  const isStale =
    backend !== false && reason === "region_blocked" && platform.crossRegionSetupAllowed && !context.regionWriteGuarded;
  if (blocksWrite(row) && !isStale) {
    if (backend === false || reason === "backend_missing") return "backend-missing";
    if (reason === "region_blocked") return "explicit-region-blocked";
    return reason === "region_unknown" ? "region-unknown" : "blocked";
  }
  const isSupported =
    backend === true ||
    isStale ||
    (backend === undefined && allowed === true) ||
    (context.source === "legacy-summary" && backend === undefined && allowed === undefined && row.supported);
  if (!isSupported || !platform.supported) return "backend-missing";
  if (context.region === "unknown" && !hasExplicitWriteGate(row) && !isStale) return "region-unknown";
  return isNewChannelAllowed(platform, context) ? "allowed" : "region-blocked";
}

/** What the user can't do anything about isn't offered. */
export const channelSetupIsVisible = (gate: SetupGate): boolean => gate !== "backend-missing" && gate !== "blocked";

export function availableRegionStatus(gate: SetupGate): "available" | "region-blocked" | "region-unknown" {
  if (gate === "allowed") return "available";
  return gate === "region-blocked" || gate === "explicit-region-blocked" ? "region-blocked" : "region-unknown";
}

function strictness(row: ChannelSummaryRow): number {
  if (row.backend_supported === false) return 0;
  if (!hasExplicitWriteGate(row)) return 4;
  if (!blocksWrite(row)) return 3;
  return row.write_reason === "region_blocked" ? 2 : 1;
}

/** Of several rows about one messenger the strictest holds. */
export function selectCapabilityRowForKind(
  rows: readonly ChannelSummaryRow[],
  kind: string,
): ChannelSummaryRow | undefined {
  const own = rows.filter((row) => channelKindsMatch(row.kind, kind));
  return own.toSorted((a, b) => strictness(a) - strictness(b))[0];
}
