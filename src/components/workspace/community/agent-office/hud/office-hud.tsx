import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { officeStateIsActiveWork } from "../activities/residents.ts";
import { TOWN_OFFICE_ACTIONS } from "../activities/actions.ts";
import { OfficeAgentCommandMenu } from "../command-menu/command-menu.tsx";
import { besideCover, officeCommandMenuPlacement } from "../command-menu/geometry.ts";
import { officeManualActionCommandsForAgent } from "../command-menu/manual-actions.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { OfficePicture } from "../infrastructure/scene/office-scene.tsx";
import { OfficeAgentList } from "../office-fallback.tsx";
import { OfficeAgentAccessibleRoster } from "../presentation/accessible-roster.tsx";
import { useReducedMotion } from "#src/utils/reduced-motion.ts";
import type { OfficeWindowBox } from "../windows/position.ts";
import { useOfficeAgentWorkProjection } from "../jobs/projection.ts";
import { OfficeActivityDock } from "./activity-dock.tsx";
import { OfficeCompletionTransfer } from "./completion-transfer.tsx";
import { useFreeSpot } from "./free-spot.ts";
import { endingOfNews, useOfficeNews } from "./news.ts";
import { AgentOfficeReplyWindows, type OpenOfficeWindow, useShownWindows } from "./reply-windows.tsx";
import { useOfficeStandings } from "./standings.ts";

export interface OfficeCommandRequest {
  agentId: string;
  x: number;
  y: number;
  areaWidth: number;
  areaHeight: number;
  /** Where the list of all agents lies. */
  list?: OfficeWindowBox | undefined;
}
const MOST_WINDOWS = 3;

function withOnTop(windows: readonly OpenOfficeWindow[], agentId: string): readonly OpenOfficeWindow[] {
  if (windows.at(-1)?.agentId === agentId) return windows;
  const others = windows.filter((one) => one.agentId !== agentId);
  const known = windows.find((one) => one.agentId === agentId);
  if (known) return [...others, known];
  const kept = others.slice(-(MOST_WINDOWS - 1));
  let slot = 0;
  while (kept.some((one) => one.slot === slot)) slot++;
  return [...kept, { agentId, slot }];
}

interface OpenWindows {
  /** The one that was used last stands at the end. */
  windows: readonly OpenOfficeWindow[];
  /** Whose window has the place to write. */
  writingTo: string | undefined;
  /** Who was pressed last. Whoever does that goes on typing there, each time. */
  pressed: { agentId: string; count: number };
}
/** The windows that are open. Who only looks into another one goes on writing, or dictating, where they were. */
export function useOfficeWindows() {
  const [state, setOpen] = useState<OpenWindows>({
    windows: [],
    writingTo: undefined,
    pressed: { agentId: "", count: 0 },
  });
  const open = useCallback((agentId: string) => {
    setOpen(({ windows, pressed }) => ({
      windows: withOnTop(windows, agentId),
      writingTo: agentId,
      pressed: { agentId, count: pressed.count + 1 },
    }));
  }, []);
  const raise = useCallback((agentId: string) => {
    setOpen((last) => {
      const next = withOnTop(last.windows, agentId);
      return next === last.windows ? last : { ...last, windows: next };
    });
  }, []);
  const close = useCallback((agentId: string) => {
    setOpen((last) => {
      const left = last.windows.filter((one) => one.agentId !== agentId);
      return { ...last, windows: left, writingTo: last.writingTo === agentId ? left.at(-1)?.agentId : last.writingTo };
    });
  }, []);
  return { ...state, open, raise, close };
}

interface OfficeHudProps {
  agents: readonly OfficeAgent[];
  isActive: boolean;
  windows: ReturnType<typeof useOfficeWindows>;
  onOpenChat: (agentId: string, conversationId?: string) => void;
  picture?: OfficePicture | undefined;
  command: OfficeCommandRequest | null;
  onCommandEnd: () => void;
  /** There is no picture, and everybody stands in a list. */
  isList?: boolean;
}
/** All that floats over the office: who is at what, what was said, and what one can ask of a figure. */
export function OfficeHud(props: OfficeHudProps) {
  const { agents, isActive, windows, onOpenChat, picture, command, onCommandEnd, isList = false } = props;
  const { scene, runtime, activities, abilities } = picture ?? {};
  const { byAgent } = useOfficeAgentWorkProjection(agents);
  const { open, raise, close } = windows;
  const shown = useShownWindows(windows.windows, isList);
  const select = (agentId: string) => {
    open(agentId);
    scene?.focusResident(agentId);
  };
  const openIds = useMemo(() => shown.map(({ agentId }) => agentId), [shown]);
  const selected = openIds.at(-1) ?? null;
  useEffect(() => scene?.setSelected(selected), [scene, selected]);
  const news = useOfficeNews(agents, openIds);
  const standings = useOfficeStandings({ agents, work: byAgent, news, activities });
  useEffect(() => {
    const endings = [...news].flatMap(([id, some]) => {
      const ending = endingOfNews(some);
      return ending ? [[id, ending] as const] : [];
    });
    scene?.setNews(new Map(endings));
  }, [scene, news]);
  const layer = useRef<HTMLDivElement>(null);
  useFreeSpot(layer, scene);
  const isReduced = useReducedMotion();
  const commanded = command && agents.find(({ id }) => id === command.agentId);
  const isAtWork = commanded ? officeStateIsActiveWork(commanded.state) : false;
  const asked = commanded?.id;
  const place = useMemo(() => {
    if (!command) return null;
    const { x: anchorX, y: anchorY, areaWidth: viewportWidth, areaHeight: viewportHeight, list } = command;
    const area = { anchorX, anchorY, viewportWidth, viewportHeight };
    const around = officeCommandMenuPlacement({ chatOnly: isAtWork, ...area });
    return list ? besideCover(around, list, viewportWidth) : around;
  }, [command, isAtWork]);
  useEffect(() => {
    if (!asked || !place) return undefined;
    scene?.setSurrounded({ id: asked, ...place });
    return () => scene?.setSurrounded(null);
  }, [scene, asked, place]);
  const end = (act?: () => void) => () => {
    onCommandEnd();
    act?.();
  };
  return (
    <>
      {isList ? (
        <OfficeAgentList standings={standings} onAgentSelect={open} />
      ) : (
        <>
          <OfficeAgentAccessibleRoster
            standings={standings}
            onAgentSelect={select}
            onAgentCommand={(id) => scene?.askFor(id)}
          />
          <OfficeActivityDock
            standings={standings}
            news={news}
            openAgentIds={openIds}
            onAgentSelect={select}
            onAgentHover={(id) => scene?.setHovered(id)}
          />
        </>
      )}
      <AgentOfficeReplyWindows
        layerRef={layer}
        windows={shown}
        writingTo={windows.writingTo}
        pressed={windows.pressed}
        agents={agents}
        work={byAgent}
        isActive={isActive}
        isList={isList}
        hasPicture={scene !== undefined}
        onRaise={raise}
        onWrite={open}
        onClose={close}
        onOpenChat={onOpenChat}
      />
      {scene &&
        isActive &&
        !isReduced &&
        agents.map(({ id, state }) => {
          // Of a talk that isn't open here one knows only its last words.
          const answer = state === "done" && (byAgent.get(id)?.latestOutput ?? news.get(id)?.[0]?.lastMessage);
          return answer && <OfficeCompletionTransfer key={id} agentId={id} answer={answer} scene={scene} />;
        })}
      {commanded && place && runtime && isActive && (
        <OfficeAgentCommandMenu
          key={`${command.agentId} ${command.x} ${command.y}`}
          agentName={commanded.name}
          chatOnly={isAtWork}
          place={place}
          actions={officeManualActionCommandsForAgent({
            capabilitiesReady: true,
            resourcesReady: runtime.state.resourcesReady,
            supportedActions: abilities?.get(commanded.id) ?? TOWN_OFFICE_ACTIONS.map(({ id }) => id),
            resources: runtime.state.resources,
          })}
          onSelect={(activity) => end(() => runtime.requestAction(command.agentId, activity))()}
          onResume={end(() => runtime.callAway(command.agentId))}
          onChat={end(() => select(command.agentId))}
          onClose={onCommandEnd}
        />
      )}
    </>
  );
}
