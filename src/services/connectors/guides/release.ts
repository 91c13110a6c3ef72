import {
  constant,
  count,
  isRecord,
  list,
  matching,
  oneOf,
  record,
  type ReadBy,
  type Reader,
  within,
} from "#shared/readers.ts";
import type { ChatConnectorCapabilitySnapshot } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";

const MOST_PROVIDERS = 512;
const MOST_BYTES = 4 * 1024 * 1024;
const AGAIN_MS = 5000;
const MOST_LOOKS = 4;

const provider = record({
  provider_id: matching(/^[a-z0-9_]{1,64}$/),
  path: matching(/^[\s\S]{0,240}$/),
  tool_contract: matching(/^[\s\S]{0,128}$/),
});
const release = record({
  schema: constant("morvane.connector.guides/v1"),
  region: oneOf("cn", "overseas"),
  version: matching(/^[0-9a-z][\w.+-]{0,63}$/i),
  reader_version: count,
  software_protocol: count,
  bundle_sha256: matching(/^[0-9a-f]{64}$/),
  bundle_bytes: within(1, MOST_BYTES),
  providers: list(provider, MOST_PROVIDERS),
});
/** What agents are taught about services, as the cloud has it now. */
export type ConnectorGuideRelease = ReadBy<typeof release>;

export const parseConnectorGuideRelease: Reader<ConnectorGuideRelease> = (value) => {
  const read = release(value);
  const all = isRecord(value) ? value["providers"] : undefined;
  return read && Array.isArray(all) && all.length === read.providers.length ? read : undefined;
};

type Status = ChatConnectorCapabilitySnapshot["guide_status"];
export type ConnectorGuideNotice = "upgrade_required" | "preparing" | "using_local";

/** What there is to say about a device whose agents know something else than the release; undefined when they know it. */
export function guideNoticeForStatus(known: ConnectorGuideRelease, status: Status): ConnectorGuideNotice | undefined {
  if (!status?.supported || status.region !== known.region) return undefined;
  const isTooOld = status.reader_version < known.reader_version || status.software_protocol < known.software_protocol;
  if (status.state === "upgrade_required" || isTooOld) return "upgrade_required";
  if (status.agent_id !== undefined) {
    const { apply_state: applied = "unknown" } = status;
    if (applied === "pending") return "preparing";
    if (["custom", "using_local", "unavailable"].includes(applied)) return "using_local";
    const isOther = status.applied_version !== known.version || status.applied_sha256 !== known.bundle_sha256;
    if (applied === "ready" && isOther) return "using_local";
  }
  if (status.state === "pending" || status.state === "preparing") return "preparing";
  const isOther = status.version !== known.version || status.bundle_sha256 !== known.bundle_sha256;
  return ["stale", "unavailable"].includes(status.state) || isOther ? "using_local" : undefined;
}

/** Looks a few times while a device is about to take a release over. */
export async function observeConnectorGuideStatus(
  known: ConnectorGuideRelease,
  read: () => Promise<ChatConnectorCapabilitySnapshot | undefined>,
  onStatus: (status: Status) => void,
  { aborted }: { aborted: () => boolean },
): Promise<void> {
  for (let look = 0; look < MOST_LOOKS; look++) {
    if (look) await pause(AGAIN_MS);
    if (aborted()) return;
    const status = await read().then(
      (snapshot) => snapshot?.guide_status,
      () => undefined,
    );
    if (aborted()) return;
    onStatus(status);
    const notice = guideNoticeForStatus(known, status);
    if (notice !== "preparing" && !(notice === "using_local" && status?.state === "ready")) return;
  }
}
