import { pause } from "#src/utils/pause.ts";
import { timeBudget } from "#src/utils/time-budget.ts";
import { httpStatusOf, isMissingRouteError, type LocalServerClient } from "../local-server/index.ts";
import { type ConnectorKind, connectorPolicyKey } from "./policies/rows.ts";

/** A message that is written meanwhile waits as long. */
const PATIENCE_MS = 12_000;
const AGAIN_MS = 1500;

export type ChatTarget = { kind: ConnectorKind; id: string; connectionId?: string | undefined };

/** The device has no tools of it, so agents can't use it. */
export class ConnectorRuntimeNotReadyError extends Error {}

async function whatIsMissing(
  client: LocalServerClient,
  { kind, id, connectionId }: ChatTarget,
  { agentId, sessionId, timeoutMs }: { agentId: string; sessionId: string; timeoutMs: number },
): Promise<string | undefined> {
  const asked = { agent_id: agentId, session_id: sessionId, target_kind: kind, target_id: id };
  try {
    const answer = await client.checkChatConnectorReadiness(
      { ...asked, ...(connectionId && { connection_id: connectionId }) },
      { timeoutMs },
    );
    if (answer.provider !== connectorPolicyKey(kind, id)) return "provider_mismatch";
    return answer.ready && answer.tool_count > 0 ? undefined : (answer.reason ?? "target_not_visible");
  } catch (error) {
    // Older devices can't say, and have always been believed.
    if (isMissingRouteError(error)) return undefined;
    return httpStatusOf(error) === 404 ? "target_not_found" : "no_answer";
  }
}

/**
 * Fails with a `ConnectorRuntimeNotReadyError` unless the device sees the connector's tools. It hears of a new account a
 * moment after the cloud, so it is asked more than once.
 */
export async function verifyConnectorReadyForChat(
  client: LocalServerClient,
  target: ChatTarget,
  agentId: string,
  sessionId: string,
  { patienceMs = PATIENCE_MS, againMs = AGAIN_MS } = {},
): Promise<void> {
  const left = timeBudget(patienceMs);
  for (;;) {
    const missing = await whatIsMissing(client, target, { agentId, sessionId, timeoutMs: left() });
    if (missing === undefined) return;
    if (left() <= againMs) throw new ConnectorRuntimeNotReadyError(missing);
    await pause(againMs);
  }
}
