import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { getEventsClient } from "#src/services/chat/events-client.ts";
import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { sortAgentsByCreatedAsc } from "#src/utils/agent-sort.ts";
import {
  OfficeDeskAssignmentRegistry,
  readOfficeDeskAssignments,
  writeOfficeDeskAssignments,
} from "./desk-assignments.ts";
import { officeAccentForAgent } from "./domain/accents.ts";
import { officeCharacterProfilesForTeam } from "./domain/character-profiles.ts";
import { buildActiveAgentPhases, type OfficeAgent } from "./domain/office-agent.ts";
import { officeDayKey, officeMillisecondsUntilNextDay, officePersonalitiesForAgents } from "./domain/personalities.ts";

export const DONE_DURATION_MS = 6000;
export const ERROR_DURATION_MS = 1800;

/** Whose turn an event of the account tells of. */
export function eventAgentId({ agent_id: agentId, session_id: session }: Record<string, unknown>): string | undefined {
  if (typeof agentId === "string" && agentId) return agentId;
  const parts = typeof session === "string" && session.startsWith("morvane:") ? session.split(":") : [];
  return parts[2] || undefined;
}

/** How turns have just ended, for as long as it shows. */
function useEndings(): ReadonlyMap<string, "done" | "error"> {
  const [endings, setEndings] = useState<ReadonlyMap<string, "done" | "error">>(new Map());
  useEffect(() => {
    const client = getEventsClient();
    const timers = new Map<string, ReturnType<typeof setTimeout>>();
    const show = (data: Record<string, unknown>, ending: "done" | "error") => {
      const agentId = eventAgentId(data);
      if (agentId === undefined) return;
      clearTimeout(timers.get(agentId));
      setEndings((now) => new Map(now).set(agentId, ending));
      const end = () => {
        timers.delete(agentId);
        setEndings((now) => new Map([...now].filter(([id]) => id !== agentId)));
      };
      timers.set(agentId, setTimeout(end, ending === "done" ? DONE_DURATION_MS : ERROR_DURATION_MS));
    };
    const ends = [
      client.on("turn.end", ({ data }) => {
        const { reason } = data;
        if (reason === "stop" || reason === "length") show(data, "done");
        else if (reason === "error") show(data, "error");
      }),
      client.on("error", ({ data }) => show(data, "error")),
    ];
    return () => {
      for (const end of ends) end();
      for (const timer of timers.values()) clearTimeout(timer);
    };
  }, []);
  return endings;
}

function followDays(listener: () => void): () => void {
  let timer: ReturnType<typeof setTimeout>;
  const wait = () => {
    timer = setTimeout(() => {
      listener();
      wait();
    }, officeMillisecondsUntilNextDay());
  };
  wait();
  return () => clearTimeout(timer);
}

/** Every agent of the device with its desk, its character of the day and what it is at. */
export function useAgentOfficeIndex(): readonly OfficeAgent[] {
  const agents = useWorkspaceStore((state) => state.agents);
  const isLoaded = useWorkspaceStore((state) => state.agentsLoadedDeviceSn !== null);
  const sessions = useTurnStateStore((state) => state.turnStateBySession);
  const agentBySession = useTurnStateStore((state) => state.agentBySession);
  const phases = useTurnStateStore((state) => state.turnPhaseBySession);
  const endings = useEndings();
  const dayKey = useSyncExternalStore(followDays, () => officeDayKey());
  const [registry] = useState(() => new OfficeDeskAssignmentRegistry(readOfficeDeskAssignments()));
  const ordered = useMemo(() => sortAgentsByCreatedAsc(agents), [agents]);
  const desks = useMemo(
    // Before the list has come, nobody has left.
    () => (ordered.length ? registry.reconcile(ordered.map(({ id }) => id)) : new Map<string, number>()),
    [ordered, registry],
  );
  useEffect(() => {
    if (isLoaded && desks.size) writeOfficeDeskAssignments(desks);
  }, [isLoaded, desks]);
  const personalities = useMemo(
    () =>
      officePersonalitiesForAgents(
        ordered.map(({ id }) => id),
        dayKey,
      ),
    [ordered, dayKey],
  );
  const characters = useMemo(() => officeCharacterProfilesForTeam(ordered.map(({ id }) => id)), [ordered]);
  return useMemo(() => {
    const active = buildActiveAgentPhases(sessions, agentBySession, phases);
    return ordered.map(({ id, name, avatar }): OfficeAgent => {
      const deskIndex = desks.get(id);
      const personality = personalities.get(id);
      return {
        id,
        name,
        avatar,
        accent: officeAccentForAgent(id, deskIndex),
        characterProfileId: characters.get(id)!,
        ...(deskIndex === undefined ? {} : { deskIndex }),
        ...(personality ? { personality } : {}),
        // What runs now counts more than what has just ended.
        ...(active.get(id) ?? { state: endings.get(id) ?? "idle" }),
      };
    });
  }, [ordered, desks, personalities, characters, sessions, agentBySession, phases, endings]);
}
