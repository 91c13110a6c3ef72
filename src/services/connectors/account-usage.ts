import {
  constant,
  count,
  filledText,
  flag,
  isRecord,
  optional,
  record,
  text,
  wholeList,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { httpStatusOf, type LocalServerClient } from "../local-server/index.ts";

const COLLECTION = "/api/v1/connectors/account-usage";
const LIST_MS = 8000;
const SET_MS = 10_000;

const fields = record({
  connection_id: filledText(512),
  provider_id: filledText(128),
  enabled: flag,
  usable: flag,
  revision: count,
  updated_at: optional(text(64)),
});
/** Whether the agents of a device may use an account, and whether the device can. */
export type ConnectorAccountUsage = ReadBy<typeof fields>;

const usage: Reader<ConnectorAccountUsage> = (value) => {
  const read = fields(value);
  return read && (read.enabled || !read.usable) ? read : undefined;
};
const readSnapshot = record({ capability: constant("connector.account_usage.v1"), accounts: wholeList(usage, 256) });
type Snapshot = ReadBy<typeof readSnapshot>;

function snapshotOf(value: unknown): Snapshot {
  const read = readSnapshot(value);
  const ids = new Set(read?.accounts.map(({ connection_id }) => connection_id));
  if (!read || ids.size !== read.accounts.length) throw new Error("connector_account_usage_invalid_response");
  return read;
}

export type ConnectorAccountUsageApi = {
  /** Null where the device has no such switches. */
  list(): Promise<Snapshot | null>;
  set(current: ConnectorAccountUsage, enabled: boolean): Promise<ConnectorAccountUsage>;
};

/** Answers and failures that come after a change of device or account are dropped. */
export function createConnectorAccountUsageApi(
  client: Pick<LocalServerClient, "request">,
  stillCurrent: () => boolean,
): ConnectorAccountUsageApi {
  const check = () => {
    if (!stillCurrent()) throw new Error("connector_account_usage_context_changed");
  };
  async function ask<T>(work: () => Promise<T>): Promise<T> {
    check();
    try {
      return await work();
    } finally {
      check();
    }
  }
  return {
    async list() {
      try {
        return snapshotOf(await ask(() => client.request(COLLECTION, { timeoutMs: LIST_MS })));
      } catch (error) {
        const code = (error as { code?: unknown }).code;
        if ((httpStatusOf(error) ?? code) === 404) return null;
        throw error;
      }
    },
    async set(current, enabled) {
      const body = JSON.stringify({ enabled, expected_revision: current.revision });
      const path = `${COLLECTION}/${encodeURIComponent(current.connection_id)}`;
      const saved = usage(await ask(() => client.request(path, { method: "PATCH", body, timeoutMs: SET_MS })));
      const isAsAsked =
        saved?.connection_id === current.connection_id &&
        saved.provider_id === current.provider_id &&
        saved.enabled === enabled &&
        saved.revision === current.revision + 1;
      if (!isAsAsked) throw new Error("connector_account_usage_persistence_mismatch");
      return saved;
    },
  };
}

/** What is known of the switches of a device. */
export type ConnectorAccountUsageView = {
  /** "legacy": the device has no switches, and every account may be used. */
  status: "idle" | "legacy" | "ready" | "stale" | "error";
  accounts: Readonly<Record<string, ConnectorAccountUsage>>;
};

/** Whether the device itself keeps which accounts may be used. A chat then never has to name one. */
export const connectorAccountPoolEnabled = (view: ConnectorAccountUsageView | undefined): boolean =>
  view !== undefined && view.status !== "legacy";

/** Whether the device's agents may use an account. */
export function connectorAccountUsageAllows(
  view: ConnectorAccountUsageView | undefined,
  connectionId: string,
  providerId: string,
): boolean {
  if (!view || view.status === "legacy") return true;
  const usage = Object.hasOwn(view.accounts, connectionId) ? view.accounts[connectionId] : undefined;
  const isKnown = (view.status === "ready" || view.status === "stale") && isRecord(usage);
  return isKnown && usage.provider_id === providerId && usage.enabled && usage.usable;
}
