import { type RefObject, useEffect, useMemo, useRef, useState } from "react";
import { subscribeChatDispatchAccepted } from "#src/stores/chat/send/send-message.ts";
import { TOWN_OFFICE_ACTIONS } from "../../activities/actions.ts";
import { projectTownResident } from "../../activities/movement.ts";
import { useEventPlans, useOfficeEvent } from "../../activities/use-office-events.ts";
import { TOWN_ACTIVITY_CYCLE_DURATION_MS } from "../../activities/planner.ts";
import { activityResidents } from "../../activities/residents.ts";
import type { TownActivityRuntime } from "../../activities/runtime/activity-runtime.ts";
import { OfficeClock } from "../../activities/runtime/office-clock.ts";
import { useTownActivityRuntime } from "../../activities/runtime/use-activity-runtime.ts";
import { OFFICE_FURNITURE_CATALOG } from "../../application/default-layouts.ts";
import { projectTownLayout } from "../../application/projection.ts";
import type { TownLayout } from "../../domain/layout-record.ts";
import type { OfficeAgent } from "../../domain/office-agent.ts";
import { officeTimeOfDayFromHour } from "../../domain/time-of-day.ts";
import type { LayoutEditor } from "../../editing/layout-editor.ts";
import { townRoomOf } from "../../editing/resize.ts";
import { safeOriginsOf } from "../../layouts/unreachable.ts";
import { officeFilmOverlayLook } from "../look/film.ts";
import { type TownResidentCommand, TownSceneAdapter, type TownSceneCallbacks } from "./adapter.ts";
import type { TownCameraPose } from "./camera/pose.ts";
import { useTown } from "./use-town.ts";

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
  /** Where the camera stood when the last scene ended. */
  view?: RefObject<TownCameraPose | undefined>;
  onAgentSelect: (agentId: string) => void;
  /** Somebody asks what a figure can do, at this place of the picture. */
  onAgentCommand?: (request: TownResidentCommand) => void;
  onFailure: (error: unknown) => void;
  /** Receives all that others need of the picture, as long as there is one. */
  onPicture?: (picture: OfficePicture | undefined) => void;
}

/** What page and panels need of the picture. */
export interface OfficePicture {
  scene: TownSceneAdapter;
  /** Sends figures to their places. */
  runtime: TownActivityRuntime;
  /** What everybody does, by agent. */
  activities: ReadonlyMap<string, string>;
  /** What each agent's figure can do, once that is known. */
  abilities: ReadonlyMap<string, readonly string[]>;
  /** The furnished office can't be shown, and the one before stands. */
  tryAgain: (() => void) | null;
}

const everything = TOWN_OFFICE_ACTIONS.map(({ id }) => id);

/** The furnished room with everybody in it. */
export function AgentOfficeScene(props: AgentOfficeSceneProps) {
  const { agents, layout, stationCount, editor, hour, isReduced, isSuspended } = props;
  const { onPicture } = props;
  const canvas = useRef<HTMLCanvasElement>(null);
  const labels = useRef<HTMLDivElement>(null);
  const latest = useRef(props);
  useEffect(() => {
    latest.current = props;
  });
  const [clock] = useState(() => new OfficeClock());
  const [scene, setScene] = useState<TownSceneAdapter | null>(null);
  const planned = useMemo(() => {
    const room = townRoomOf(layout, stationCount);
    return { layout, world: projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room }) };
  }, [layout, stationCount]);
  const { keeper, town, office, isCurrent, isStuck } = useTown(scene, planned);
  const { world } = town ?? planned;
  const { room } = world;
  const safeOrigins = useMemo(() => safeOriginsOf(room), [room]);
  const atDesk = useMemo(() => {
    const seats = new Map(world.interactionSlots.map(({ id, approach }) => [id, approach]));
    const desks = new Map(
      world.spatialObjects.flatMap(({ workstationSlot: slot }) => (slot ? [[slot.index, seats.get(slot.id)]] : [])),
    );
    const own = new Map(agents.map(({ id, deskIndex }) => [id, desks.get(deskIndex ?? -1)]));
    return (id: string) => own.get(id);
  }, [world, agents]);

  /** What somebody has just built stays in the picture until it has ways, and everybody waits for that. */
  const [wasFurnished, setFurnished] = useState(false);
  const isFurnished = editor != null || (wasFurnished && town !== undefined && !isCurrent);
  if (isFurnished !== wasFurnished) setFurnished(isFurnished);
  const [abilities, setAbilities] = useState<ReadonlyMap<string, readonly string[]>>(new Map());
  const [cycle, setCycle] = useState(0);
  useEffect(() => {
    if (isSuspended) return;
    const timer = setInterval(() => setCycle((last) => last + 1), TOWN_ACTIVITY_CYCLE_DURATION_MS);
    return () => clearInterval(timer);
  }, [isSuspended]);
  const isPaused = isSuspended || isFurnished;
  const event = useOfficeEvent({ agents, room, hour, clock, isPaused, isWanted: !isReduced });
  const away = event?.participantIds;
  const residents = useMemo(
    () =>
      activityResidents(agents, {
        actions: TOWN_OFFICE_ACTIONS,
        cycle,
        isOpening: cycle === 0,
        meetingRooms: room.meetingRoomCount,
        // Who isn't there yet begins near its own desk, or all would crowd in one place.
        positionOf: (id) => scene?.positionOf(id) ?? atDesk(id) ?? safeOrigins[0]!,
        // Until a figure is there, it will be able to do everything: nobody has to wait for a file to begin the day.
        supportedActions: (id) => abilities.get(id) ?? everything,
        isCalledAway: (id) => away?.includes(id) === true,
      }),
    [agents, cycle, room, scene, safeOrigins, atDesk, abilities, away],
  );
  const { runtime, plans: own } = useTownActivityRuntime({ office, residents, isPaused, options: { clock } });
  const plans = useEventPlans({ event, agents, office, runtime, plans: own });

  useEffect(() => {
    const callbacks: TownSceneCallbacks = {
      onResidentSelect: (id) => latest.current.onAgentSelect(id),
      onResidentCommand: (request) => latest.current.onAgentCommand?.(request),
      onArrived: (id, slot) => void runtime.markResidentArrived(id, slot),
      onLeft: (id) => void runtime.markResidentLeft(id),
      onWayFailed: (id, { interactionSlotId, surfaceArrival, destination, sessionId }) => {
        if (sessionId === undefined) return;
        keeper.wayFailed(id, interactionSlotId ?? `${destination.x}:${destination.z}`);
        const { world: stands, ways: found } = keeper.town ?? {};
        const seat = surfaceArrival?.approach;
        const isShut = seat && found ? !found.isReachable(safeOriginsOf(stands!.room), seat) : false;
        runtime.markResidentWayFailed(id, isShut);
      },
      onAbilities: setAbilities,
      onFailure: (error) => latest.current.onFailure(error),
    };
    let made: TownSceneAdapter | undefined;
    // In a task of its own: the page is there first, and whoever has left by then costs nothing.
    const timer = setTimeout(() => {
      try {
        const { view } = latest.current;
        made = new TownSceneAdapter({
          canvas: canvas.current!,
          labels: labels.current!,
          callbacks,
          clock,
          view: view?.current,
        });
        setScene(made);
      } catch (error) {
        callbacks.onFailure(error);
      }
    });
    return () => {
      clearTimeout(timer);
      setScene(null);
      if (!made) return;
      const { view } = latest.current;
      if (view) view.current = made.view;
      made.dispose();
    };
  }, [runtime, clock, keeper]);
  // Else the graphics card holds what was drawn until the page is tidied up. A next scene on the same canvas still needs it.
  useEffect(() => {
    const drawn = canvas.current;
    return () => drawn?.getContext("webgl2")?.getExtension("WEBGL_lose_context")?.loseContext();
  }, []);

  const activities = useMemo(() => new Map([...plans].map(([id, { activity }]) => [id, activity])), [plans]);
  const tryAgain = isStuck ? keeper.tryAgain : null;
  useEffect(
    () => onPicture?.(scene ? { scene, runtime, activities, abilities, tryAgain } : undefined),
    [onPicture, scene, runtime, activities, abilities, tryAgain],
  );
  useEffect(() => () => onPicture?.(undefined), [onPicture]);
  useEffect(
    () => (scene ? subscribeChatDispatchAccepted(({ agentId }) => scene.dispatchResidentToDesk(agentId)) : undefined),
    [scene],
  );
  const figures = useMemo(() => agents.map(projectTownResident), [agents]);
  // What somebody has just built stays until it has ways.
  const standing = town && !isCurrent ? undefined : world;
  useEffect(
    () =>
      scene?.show({
        world: standing,
        editor: editor ?? null,
        residents: figures,
        plans,
        event,
        hour,
        isReduced,
        isSuspended,
      }),
    [scene, standing, editor, figures, plans, event, hour, isReduced, isSuspended],
  );

  const film = officeFilmOverlayLook(officeTimeOfDayFromHour(hour).darkMode);
  return (
    <div className="absolute inset-0 overflow-hidden" data-office-engine="babylon">
      <canvas ref={canvas} className="block size-full touch-none opacity-0 outline-none" aria-hidden />
      <div
        aria-hidden
        className="pointer-events-none absolute inset-0"
        style={{ background: film.wash, opacity: film.washOpacity }}
      />
      <div aria-hidden className="pointer-events-none absolute inset-0" style={{ background: film.vignette }} />
      <div ref={labels} data-office-labels="true" aria-hidden className="pointer-events-none absolute inset-0 z-4" />
    </div>
  );
}
