import { useEffect, useMemo, useRef, useState } from "react";
import { TOWN_OFFICE_ACTIONS } from "../../activities/actions.ts";
import { projectTownResident } from "../../activities/movement.ts";
import { useOfficeEvents } from "../../activities/use-office-events.ts";
import { TOWN_ACTIVITY_CYCLE_DURATION_MS } from "../../activities/planner.ts";
import { activityResidents } from "../../activities/residents.ts";
import type { TownActivityOffice, TownActivityRuntime } from "../../activities/runtime/activity-runtime.ts";
import { OfficeClock } from "../../activities/runtime/office-clock.ts";
import { useTownActivityRuntime } from "../../activities/runtime/use-activity-runtime.ts";
import { OFFICE_FURNITURE_CATALOG } from "../../application/default-layouts.ts";
import { projectTownLayout, type TownSpatialProjection } from "../../application/projection.ts";
import type { TownLayout } from "../../domain/layout-record.ts";
import type { OfficeAgent } from "../../domain/office-agent.ts";
import type { LayoutEditor } from "../../editing/layout-editor.ts";
import { townRoomOf } from "../../editing/resize.ts";
import { safeOriginsOf } from "../../layouts/unreachable.ts";
import { findTownWays, type TownWays } from "../../walking/ways.ts";
import { type TownResidentCommand, TownSceneAdapter, type TownSceneCallbacks } from "./adapter.ts";

export interface AgentOfficeSceneProps {
  agents: readonly OfficeAgent[];
  /** How the office is furnished. */
  layout: TownLayout;
  stationCount: number;
  /** Somebody moves furniture: the picture shows their work, and everybody waits. */
  editor?: LayoutEditor | null;
  hour: number;
  isReduced: boolean;
  /** Another page is shown: the office stays as it is, and costs nothing. */
  isSuspended: boolean;
  onAgentSelect: (agentId: string) => void;
  /** Somebody asks what a figure can do, at this place of the picture. */
  onAgentCommand?: (request: TownResidentCommand) => void;
  onFailure: (error: unknown) => void;
  /** Receives what the buttons around the picture use. */
  onScene?: (scene: TownSceneAdapter | null) => void;
  /** Receives what sends figures to their places. */
  onRuntime?: (runtime: TownActivityRuntime | null) => void;
  /** What everybody does, by agent. */
  onActivities?: (activities: ReadonlyMap<string, string>) => void;
  /** Receives what each agent's figure can do, once that is known. */
  onAbilities?: (abilities: ReadonlyMap<string, readonly string[]>) => void;
}

const everything = TOWN_OFFICE_ACTIONS.map(({ id }) => id);

/** The furnished room with everybody in it. */
export function AgentOfficeScene(props: AgentOfficeSceneProps) {
  const { agents, layout, stationCount, editor, hour, isReduced, isSuspended } = props;
  const { onScene, onRuntime, onActivities } = props;
  const canvas = useRef<HTMLCanvasElement>(null);
  const labels = useRef<HTMLDivElement>(null);
  const latest = useRef(props);
  useEffect(() => {
    latest.current = props;
  });
  const [clock] = useState(() => new OfficeClock());
  const [scene, setScene] = useState<TownSceneAdapter | null>(null);
  /** Undefined while they are being found, null when there are none: then everybody goes straight. */
  const [ways, setWays] = useState<{ of: TownSpatialProjection; found: TownWays | null }>();
  const { world, room } = useMemo(() => {
    const own = townRoomOf(layout, stationCount);
    return { room: own, world: projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room: own }) };
  }, [layout, stationCount]);
  const safeOrigins = useMemo(() => safeOriginsOf(room), [room]);
  const office = useMemo((): TownActivityOffice | undefined => {
    if (ways?.of !== world) return undefined;
    const { found } = ways;
    return {
      layout,
      catalog: OFFICE_FURNITURE_CATALOG,
      safeOrigins,
      reachability: {
        isReachable: ({ origins, resource }) => found?.isReachable(origins, resource.approach) ?? true,
      },
      navigation: {
        resolveReachablePoint: (request) => (found ? found.resolveReachablePoint(request) : request.candidates[0]),
      },
    };
  }, [layout, safeOrigins, ways, world]);

  const [abilities, setAbilities] = useState<ReadonlyMap<string, readonly string[]>>(new Map());
  const isFurnished = editor != null;
  const [cycle, setCycle] = useState(0);
  useEffect(() => {
    if (isSuspended) return;
    const timer = setInterval(() => setCycle((last) => last + 1), TOWN_ACTIVITY_CYCLE_DURATION_MS);
    return () => clearInterval(timer);
  }, [isSuspended]);
  const residents = useMemo(
    () =>
      activityResidents(agents, {
        actions: TOWN_OFFICE_ACTIONS,
        cycle,
        meetingRooms: room.meetingRoomCount,
        positionOf: (id) => scene?.positionOf(id) ?? safeOrigins[0]!,
        // Until a figure is there, it will be able to do everything: nobody has to wait for a file to begin the day.
        supportedActions: (id) => abilities.get(id) ?? everything,
      }),
    [agents, cycle, room, scene, safeOrigins, abilities],
  );
  const { runtime, plans: own } = useTownActivityRuntime({
    office,
    residents,
    isPaused: isSuspended || isFurnished,
    options: { clock },
  });
  const isAlive = !isSuspended && !isFurnished && !isReduced;
  const { event, plans } = useOfficeEvents({ agents, room, hour, office, plans: own, clock, isOn: isAlive });

  useEffect(() => {
    const callbacks: TownSceneCallbacks = {
      onResidentSelect: (id) => latest.current.onAgentSelect(id),
      onResidentCommand: (request) => latest.current.onAgentCommand?.(request),
      onArrived: (id, slot) => void runtime.markResidentArrived(id, slot),
      onLeft: (id) => void runtime.markResidentLeft(id),
      onAbilities: (all) => {
        setAbilities(all);
        latest.current.onAbilities?.(all);
      },
      onFailure: (error) => latest.current.onFailure(error),
    };
    let made: TownSceneAdapter | undefined;
    // In a task of its own: the page is there first, and whoever has left by then costs nothing.
    const timer = setTimeout(() => {
      try {
        made = new TownSceneAdapter({ canvas: canvas.current!, labels: labels.current!, callbacks, clock });
        setScene(made);
      } catch (error) {
        callbacks.onFailure(error);
      }
    });
    return () => {
      clearTimeout(timer);
      setScene(null);
      made?.dispose();
    };
  }, [runtime, clock]);

  useEffect(() => onScene?.(scene), [scene, onScene]);
  useEffect(() => {
    onRuntime?.(runtime);
    return () => onRuntime?.(null);
  }, [runtime, onRuntime]);
  useEffect(() => {
    if (!scene) return;
    const leaving = new AbortController();
    const learnWays = async () => {
      const found = await findTownWays(room, world.spatialObjects, leaving.signal);
      if (leaving.signal.aborted) {
        found?.dispose();
        return;
      }
      scene.setWays(found);
      setWays({ of: world, found: found ?? null });
    };
    void learnWays();
    return () => leaving.abort();
  }, [scene, world, room]);
  useEffect(() => {
    if (!scene) return undefined;
    if (!editor) return void scene.setWorld(world);
    const { catalog } = editor.office;
    const show = () => void scene.setWorld(projectTownLayout({ layout: editor.layout, catalog, room: editor.room }));
    let shown = editor.layout;
    show();
    scene.setEditor(editor);
    const end = editor.subscribe(() => {
      if (editor.layout === shown) return;
      shown = editor.layout;
      show();
    });
    return () => {
      end();
      scene.setEditor(null);
    };
  }, [scene, world, editor]);
  useEffect(() => scene?.setReducedMotion(isReduced), [scene, isReduced]);
  useEffect(() => void scene?.setResidents(agents.map(projectTownResident)), [scene, agents]);
  useEffect(() => scene?.setPlans(plans), [scene, plans]);
  useEffect(() => scene?.setEvent(event), [scene, event]);
  useEffect(
    () => onActivities?.(new Map([...plans].map(([id, { activity }]) => [id, activity]))),
    [plans, onActivities],
  );
  useEffect(() => scene?.setHour(hour), [scene, hour]);
  useEffect(() => scene?.setSuspended(isSuspended), [scene, isSuspended]);

  return (
    <div className="absolute inset-0 overflow-hidden" data-office-engine="babylon">
      <canvas ref={canvas} className="block size-full touch-none opacity-0 outline-none" aria-hidden />
      <div ref={labels} data-office-labels="true" aria-hidden className="pointer-events-none absolute inset-0 z-4" />
    </div>
  );
}
