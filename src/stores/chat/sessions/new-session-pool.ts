import { BoundedMap } from "#shared/bounded-map.ts";
import { sameStanding } from "#shared/same-standing.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { sessionKey, tokenStorage } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { useChatStore } from "../store.ts";
import { without } from "#src/utils/without.ts";

const MAX_POOLED_AGENTS = 5;

/** Whose sessions these are. */
type Owner = { deviceSn: string; ownerUserId: string; sessionEpoch: string };
type Context = { client: LocalServerClient; owner: Owner };

/** A session that nobody has written in yet. */
type PooledSession = {
  owner: Owner;
  sessionId: string;
  /** The model that its runtime is ready for, or being made ready for. A failure isn't repeated. */
  warmedFor?: string;
  isWarming: boolean;
};

const pooled = new BoundedMap<string, PooledSession>(MAX_POOLED_AGENTS, (_, agentId) => wantedModels.delete(agentId));
const wantedModels = new Map<string, string>();
const underWay = new Map<string, Promise<void>>();
/** What was asked for before a sign-out must not arrive after it. */
let generation = 0;

function currentPoolContext(): Context | undefined {
  const { result } = useConnectionStore.getState();
  const ownerUserId = tokenStorage.getUserSub()?.trim();
  if (!result || !ownerUserId) return undefined;
  const owner = { deviceSn: result.deviceSn, ownerUserId, sessionEpoch: sessionKey() };
  return { client: result.client, owner };
}

const isOwner = (owner: Owner): boolean => sameStanding(owner, currentPoolContext()?.owner);

/**
 * Makes the session of an agent's next chat ahead, with its runtime ready for the model, so that the first message
 * doesn't wait. An agent's very first session is made with its first message.
 */
export function prefetchNewSession(
  agentId: string,
  { hasExistingSession, modelId }: { hasExistingSession: boolean; modelId?: string | undefined },
): void {
  const context = currentPoolContext();
  if (!agentId || !hasExistingSession || !context) return;
  const known = pooled.get(agentId);
  if (known && !isOwner(known.owner)) forget(agentId);
  const isUnderWay = underWay.has(agentId);
  if (!isUnderWay && !pooled.has(agentId) && underWay.size >= MAX_POOLED_AGENTS) return;
  const model = modelId?.trim();
  if (model) wantedModels.set(agentId, model);
  if (pooled.has(agentId)) void warm(agentId);
  else if (!isUnderWay) underWay.set(agentId, make(agentId, context));
}

async function make(agentId: string, { client, owner }: Context): Promise<void> {
  const own = generation;
  try {
    const { id: sessionId } = await client.createChatSession(agentId);
    if (own !== generation || !isOwner(owner)) return;
    pooled.set(agentId, { owner, sessionId, isWarming: false });
    void warm(agentId);
  } catch {
    // The first message makes the session itself, and tells when that fails.
  } finally {
    if (own === generation) underWay.delete(agentId);
    if (own === generation && !pooled.has(agentId)) wantedModels.delete(agentId);
  }
}

async function warm(agentId: string): Promise<void> {
  const session = pooled.get(agentId);
  const modelId = wantedModels.get(agentId);
  const context = currentPoolContext();
  if (!session || !modelId || session.isWarming || session.warmedFor === modelId) return;
  if (!context || !isOwner(session.owner)) return;
  session.warmedFor = modelId;
  session.isWarming = true;
  tellWarming(agentId, true);
  // The first answer then comes as late as it would have without.
  await context.client.prewarmSessionRuntime(agentId, session.sessionId, modelId).catch(() => {});
  session.isWarming = false;
  if (!pooled.get(agentId)?.isWarming) tellWarming(agentId, false);
  // Another model may have been chosen meanwhile.
  if (pooled.get(agentId) === session) void warm(agentId);
}

const tellWarming = (agentId: string, isWarming: boolean) =>
  useChatStore.setState(({ agentWarmingUpByAgent: others }) => ({
    agentWarmingUpByAgent: isWarming ? { ...others, [agentId]: true } : without(others, agentId),
  }));

function forget(agentId: string): void {
  pooled.delete(agentId);
  wantedModels.delete(agentId);
}

/** Settles when the agent's next session has come, or won't. */
export const sessionOnItsWay = (agentId: string): Promise<void> | undefined => underWay.get(agentId);

/** The session that was made ahead, for whoever prepares it further. */
export function pooledNewSession(agentId: string): string | undefined {
  const session = pooled.get(agentId);
  return session && isOwner(session.owner) ? session.sessionId : undefined;
}

/** The session that was made ahead, once; null when there is none for this account and device. */
export function takePooledNewSession(agentId: string): string | null {
  const session = pooled.get(agentId);
  forget(agentId);
  return session && isOwner(session.owner) ? session.sessionId : null;
}

export function clearPooledNewSessions(): void {
  generation += 1;
  pooled.clear();
  wantedModels.clear();
  underWay.clear();
}
