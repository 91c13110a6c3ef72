import { useEffect, useMemo, useRef, useState } from "react";
import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { TOWN_OFFICE_ACTIONS } from "../activities/actions.ts";
import { TOWN_ACTIVITY_CYCLE_DURATION_MS } from "../activities/planner.ts";
import { activityResidents, type ActivityAgent } from "../activities/residents.ts";
import type { TownActivityOffice } from "../activities/runtime/activity-runtime.ts";
import { OfficeClock } from "../activities/runtime/office-clock.ts";
import { useTownActivityRuntime } from "../activities/runtime/use-activity-runtime.ts";
import { OFFICE_FURNITURE_CATALOG } from "../application/default-layouts.ts";
import { OFFICE_FLOOR_Y } from "../domain/dimensions.ts";
import type { Point } from "../domain/geometry.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import { buildActiveAgentPhases, type OfficeAgentState } from "../domain/office-agent.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import { Walkers } from "../walking/walkers.ts";

interface NamedAgent extends ActivityAgent {
  name: string;
}
/** The agents of the connected device, and as many invented ones as the office has desks left. */
function useAgents(count: number, busy: ReadonlySet<string>): NamedAgent[] {
  const real = useWorkspaceStore((state) => state.agents);
  const sessions = useTurnStateStore((state) => state.turnStateBySession);
  const agentBySession = useTurnStateStore((state) => state.agentBySession);
  const phases = useTurnStateStore((state) => state.turnPhaseBySession);
  return useMemo(() => {
    const states = buildActiveAgentPhases(sessions, agentBySession, phases);
    return Array.from({ length: count }, (_, deskIndex): NamedAgent => {
      const { id, name } = real[deskIndex] ?? { id: `invented-${deskIndex}`, name: `Agent ${deskIndex + 1}` };
      const state: OfficeAgentState = busy.has(id) ? "thinking" : (states.get(id)?.state ?? "idle");
      return { id, name, deskIndex, state };
    });
  }, [real, count, busy, sessions, agentBySession, phases]);
}

const colours: Record<string, string> = { performing: "#14586C", approaching: "#F0AC36", leaving: "#CB9F6C" };
const everywhere = {
  reachability: { isReachable: () => true },
  navigation: { resolveReachablePoint: ({ candidates }: { candidates: readonly Point[] }) => candidates[0] },
};

export interface LivingProps {
  layout: TownLayout;
  room: OfficeRoomLayout;
  agents: number;
  speed: number;
}
/** The agents as dots with their names and what they do. A click gives one work, or takes it away. */
export function Living({ layout, room, agents: count, speed }: LivingProps) {
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  const [clock] = useState(() => new OfficeClock());
  const [walkers] = useState(() => new Walkers());
  const [now, setNow] = useState(0);
  const agents = useAgents(count, busy);
  const office = useMemo((): TownActivityOffice => {
    const safeOrigins = [-2, 0, 2].map((x) => ({ x, y: OFFICE_FLOOR_Y, z: room.roomDepth / 2 - 2.2 }));
    return { layout, catalog: OFFICE_FURNITURE_CATALOG, safeOrigins, ...everywhere };
  }, [layout, room]);
  const cycle = Math.floor(now / TOWN_ACTIVITY_CYCLE_DURATION_MS);
  const residents = useMemo(
    () =>
      activityResidents(agents, {
        actions: TOWN_OFFICE_ACTIONS,
        cycle,
        meetingRooms: room.meetingRoomCount,
        positionOf: (id) => walkers.stanceOf(id, clock.now()) ?? office.safeOrigins[0]!,
      }),
    [agents, cycle, room, walkers, clock, office],
  );
  const { runtime, plans } = useTownActivityRuntime({ office, residents, isPaused: false, options: { clock } });
  const latest = useRef(plans);
  useEffect(() => {
    latest.current = plans;
  }, [plans]);
  useEffect(() => {
    clock.setSpeed(speed);
    const step = () => {
      const at = clock.now();
      walkers.follow(latest.current, at);
      for (const { agentId, plan } of walkers.arrivals(at)) {
        if (plan.phase === "leaving") runtime.markResidentLeft(agentId);
        else if (plan.phase === "approaching") runtime.markResidentArrived(agentId, plan.interactionSlotId);
      }
      setNow(at);
    };
    const timer = setInterval(step, 50);
    return () => clearInterval(timer);
  }, [clock, walkers, runtime, speed]);
  const toggle = (id: string) => setBusy(new Set(busy.has(id) ? [...busy].filter((one) => one !== id) : [...busy, id]));
  return agents.map(({ id, name, state }) => {
    const plan = plans.get(id);
    const place = walkers.stanceOf(id, now) ?? office.safeOrigins[0]!;
    return (
      <g key={id} onClick={() => toggle(id)} className="cursor-pointer" data-agent={id} data-doing={plan?.activity}>
        <circle
          cx={place.x}
          cy={place.z}
          r={0.28}
          fill={colours[plan?.phase ?? "idle"] ?? "#8C989B"}
          stroke={state === "idle" ? "none" : "#BD6E52"}
          strokeWidth={0.12}
        />
        <text x={place.x} y={place.z - 0.4} fontSize={0.42} textAnchor="middle" fill="#262F35">
          {name}: {plan?.activity ?? "idle"}
        </text>
      </g>
    );
  });
}
