import { useEffect, useEffectEvent, useMemo, useState } from "react";
import { agentIdFromSessionId, isCronTaskSessionId } from "#shared/chat-protocol.ts";
import { useDeviceBack } from "#src/components/ui/use-device-back.ts";
import type { SessionHit, SessionSearch } from "#src/services/local-server/domains/chat.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { cutBetweenClusters } from "#src/utils/chat/converters/clusters.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { hiddenAgents } from "#src/stores/workspace/hidden-agents.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { ownLife } from "#src/utils/session/index.ts";

const DEBOUNCE = 250;
const LIMIT_PER_AGENT = 200;
/** The words stand in an address, and no device takes one of any length. */
const LONGEST_QUERY = 500;

export type SessionSearchResult = Awaited<ReturnType<LocalServerClient["searchSessions"]>>;

type Found<Identity> = { identity: Identity; data?: SessionSearchResult; isCut?: boolean; isMissing?: boolean };

/** Agents that the device has, but lists nowhere. */
const unlisted = new Set<string>();

/** The chats of such agents show only beside their app. While that isn't known they lead nowhere. */
async function withoutUnreachable(hits: readonly SessionHit[]): Promise<readonly SessionHit[]> {
  const ids = new Set(hits.flatMap(({ session_id }) => agentIdFromSessionId(session_id) ?? []));
  const unreachable = () => {
    const listed = new Set(useWorkspaceStore.getState().agents.map(({ id }) => id));
    return [...ids].filter((id) => !listed.has(id) && !hiddenAgents.has(id));
  };
  // One that was made a moment ago may not be known yet.
  const isNew = unreachable().some((id) => !unlisted.has(id));
  if (isNew && !(await useWorkspaceStore.getState().fetchAgents())) return hits;
  const left = new Set(unreachable());
  for (const id of left) unlisted.add(id);
  return hits.filter(({ session_id }) => !left.has(agentIdFromSessionId(session_id) ?? ""));
}

/** Searches every conversation of the device, also those that the rail hasn't loaded. */
export function useSessionSearch(queryText: string, agentId?: string, enabled = true) {
  const client = useStandingLocalServerClient();
  const deviceSn = client?.deviceSn;
  const [revision, setRevision] = useState(0);
  const asked = enabled ? queryText.normalize("NFC").trim() : "";
  const query = useMemo(() => cutBetweenClusters(asked, LONGEST_QUERY, ({ length }) => length), [asked]);
  // What a search was made for. Its result counts only as long as that is still asked.
  const identity = useMemo(
    () => (query && deviceSn ? { query, deviceSn, agentId, revision } : undefined),
    [query, deviceSn, agentId, revision],
  );
  const [found, setFound] = useState<Found<typeof identity>>();

  const ask = useEffectEvent((search: SessionSearch) => client!.searchSessions(search));

  useEffect(() => {
    if (!identity) return;
    const { isOver, end } = ownLife();
    const search = async () => {
      const { query, agentId } = identity;
      try {
        const answer = await ask({
          query,
          ...(agentId === undefined ? { scope: "all" } : { scope: "current", agentId }),
          limitPerAgent: LIMIT_PER_AGENT,
        });
        const reachable = agentId === undefined ? await withoutUnreachable(answer.sessions) : answer.sessions;
        const sessions = reachable.filter((hit) => !isCronTaskSessionId(hit.session_id));
        const byAgent = Map.groupBy(reachable, (hit) => agentIdFromSessionId(hit.session_id));
        const isCut = [...byAgent.values()].some(({ length }) => length >= LIMIT_PER_AGENT);
        if (!isOver()) setFound({ identity, data: { ...answer, sessions }, isCut });
      } catch (error) {
        console.warn("[session-search] failed:", error);
        if (!isOver()) setFound({ identity, isMissing: isMissingRouteError(error) });
      }
    };
    const timer = setTimeout(() => void search(), DEBOUNCE);
    return () => {
      end();
      clearTimeout(timer);
    };
  }, [identity]);

  const isDone = identity !== undefined && found?.identity === identity;
  const error = isDone && !found.data;
  const retry = () => setRevision((before) => before + 1);
  useDeviceBack(() => error && retry());
  return {
    data: isDone ? found.data : undefined,
    /** An agent has more chats with these words than a search brings. */
    isCut: isDone && found.isCut === true,
    loading: identity !== undefined && !isDone,
    error,
    /** The device can't search, however often it is asked. */
    isMissing: isDone && found.isMissing === true,
    disconnected: query !== "" && !client,
    retry,
  };
}
