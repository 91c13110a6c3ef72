import type { AccountSelection, ConnectorAccount, ConnectorProvider } from "./records.ts";

/** What a screen asks for: a new account, or one of them once more. */
export type ConnectorAuthorizationIntent =
  | { kind: "authorize"; accountSelection: AccountSelection }
  | { kind: "reauthorize"; connectionId: string };

export type ConnectorAccountRowState = {
  connection: ConnectorAccount;
  effectiveState: string;
  /** What renews this account. */
  authorization: ConnectorAuthorizationIntent | undefined;
  canRevoke: boolean;
  canDelete: boolean;
};

export type ConnectorProviderAccountState = {
  rows: ConnectorAccountRowState[];
  activeRows: ConnectorAccountRowState[];
  connected: boolean;
  /** What the service itself offers; it never picks one of several accounts. */
  primaryAuthorization: ConnectorAuthorizationIntent | undefined;
};

const KNOWN = new Set(["active", "pending", "expired", "error", "revoked"]);
export const isKnownState = (state: string): boolean => KNOWN.has(state);
const FRESH: ConnectorAuthorizationIntent = { kind: "authorize", accountSelection: "fresh" };

/** The state that counts is the one that the cloud has worked out itself. */
export const connectorStatus = ({ status, unified_state }: Pick<ConnectorAccount, "status" | "unified_state">) =>
  unified_state ?? status;

export function deriveConnectorAccountRowState(connection: ConnectorAccount): ConnectorAccountRowState {
  const effectiveState = connectorStatus(connection);
  const renewal =
    effectiveState === "revoked" ? FRESH : ({ kind: "reauthorize", connectionId: connection.id } as const);
  return {
    connection,
    effectiveState,
    authorization: KNOWN.has(effectiveState) ? renewal : undefined,
    canRevoke: KNOWN.has(connection.status) && connection.status !== "revoked",
    canDelete: ["revoked", "pending", "expired", "error"].includes(connection.status),
  };
}

export function deriveConnectorProviderAccountState({
  connections,
}: Pick<ConnectorProvider, "connections">): ConnectorProviderAccountState {
  const rows = connections.map(deriveConnectorAccountRowState);
  const activeRows = rows.filter(({ effectiveState }) => effectiveState === "active");
  return { rows, activeRows, connected: activeRows.length > 0, primaryAuthorization: primaryOf(rows) };
}

function primaryOf(rows: ConnectorAccountRowState[]): ConnectorAuthorizationIntent | undefined {
  const [only, ...others] = rows;
  if (!only) return { kind: "authorize", accountSelection: "current" };
  if (!others.length) return only.authorization;
  return rows.every(({ authorization }) => authorization) ? FRESH : undefined;
}
