import { Scan, Sofa } from "lucide-react";
import { useCallback, useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/community.ts";
import { useTranslation as useFurnishingTexts } from "#src/i18n/furnishing.ts";
import { isEditable } from "#src/utils/editable.ts";
import { useReducedMotion } from "#src/utils/reduced-motion.ts";
import type { TownSceneAdapter } from "./infrastructure/scene/adapter.ts";
import type { OfficePicture } from "./infrastructure/scene/office-scene.tsx";
import { FurnishingPanel } from "./furnish/furnishing-panel.tsx";
import { useFurnishing } from "./furnish/use-furnishing.ts";
import { useIsSceneKept } from "./kept-scene.ts";
import { boxesIn, OFFICE_LIST } from "./hud/free-spot.ts";
import { type OfficeCommandRequest, OfficeHud, useOfficeWindows } from "./hud/office-hud.tsx";
import { AgentOfficeLoadingOverlay } from "./loading-overlay.tsx";
import { OfficeFallback } from "./office-fallback.tsx";
import { OfficeFromAfar } from "./opening/from-afar.tsx";
import { useOfficeHour } from "./office-hour.ts";
import { useAgentOfficeIndex } from "./roster.ts";
import type { TownCameraPose } from "./infrastructure/scene/camera/pose.ts";
import type { TownViewCommand } from "./infrastructure/scene/camera/town-camera.ts";
import { AgentOfficeErrorBoundary } from "./scene-boundary.tsx";
import { useOfficeScene } from "./scene-module.ts";

const OFFICE_LOADING_MINIMUM_MS = 700;
const OFFICE_LOADING_TIMEOUT_MS = 30_000;

/** Asked on a spare canvas, before anything large is loaded. */
function canDraw(): boolean {
  const context = document.createElement("canvas").getContext("webgl2");
  context?.getExtension("WEBGL_lose_context")?.loseContext();
  return context !== null;
}

interface AgentOfficePageProps {
  entryAgentId?: string | undefined;
  isActive: boolean;
  onOpenChat: (agentId: string, conversationId?: string) => void;
}
/** All agents of the device in their office. */
export function AgentOfficePage({ entryAgentId, isActive, onOpenChat }: AgentOfficePageProps) {
  const { t } = useTranslation("community");
  const { t: furnishingText } = useFurnishingTexts("furnishing");
  const agents = useAgentOfficeIndex();
  const hour = useOfficeHour();
  const isReduced = useReducedMotion();
  const [hasGraphics] = useState(canDraw);
  const [attempt, setAttempt] = useState(0);
  const [hasFailed, setFailed] = useState(false);
  const [picture, setPicture] = useState<OfficePicture>();
  const { scene = null, tryAgain = null } = picture ?? {};
  const [command, setCommand] = useState<OfficeCommandRequest | null>(null);
  const area = useRef<HTMLDivElement>(null);
  const ask = (request: OfficeCommandRequest) => {
    const [list] = area.current ? boxesIn(area.current, area.current.querySelectorAll(OFFICE_LIST)) : [];
    setCommand({ ...request, list });
  };
  const endCommand = useCallback(() => setCommand(null), []);
  const windows = useOfficeWindows();
  const furnishing = useFurnishing(agents);
  const { editor, isTrying } = furnishing;
  // Whoever furnishes it finds the work as they left it.
  const isKept = useIsSceneKept(isActive) || editor !== null;
  const view = useRef<TownCameraPose>(undefined);
  const fail = useCallback((error: unknown) => {
    console.warn("[agent-office] the scene has failed:", error);
    setFailed(true);
  }, []);
  const module = useOfficeScene(hasGraphics && !hasFailed && isKept, fail);
  useEffect(() => {
    if (scene && entryAgentId) scene.focusResident(entryAgentId);
  }, [scene, entryAgentId]);

  useViewKeys(scene, isActive);

  const hud = { agents, isActive, windows, onOpenChat, command, onCommandEnd: endCommand };
  const select = (agentId: string) => {
    windows.open(agentId);
    scene?.focusResident(agentId);
  };

  if (!hasGraphics || hasFailed) {
    const retry = () => {
      setFailed(false);
      setAttempt(attempt + 1);
    };
    return (
      <div className="relative flex min-h-0 flex-1 flex-col overflow-hidden">
        <OfficeFallback
          reason={t(hasGraphics ? "office.failed" : "office.noGraphics")}
          onRetry={hasGraphics ? retry : undefined}
        >
          <OfficeHud {...hud} isList />
        </OfficeFallback>
      </div>
    );
  }
  const Scene = module?.AgentOfficeScene;
  return (
    // Whoever has asked for another try has the picture next, not the list that lies over it for the keyboard.
    <div
      ref={area}
      data-focus-home={editor ? "[data-furnishing-home]" : "[data-office-view] button"}
      className="@container/office relative min-h-0 flex-1 overflow-hidden has-[>[data-state=visible]]:*:data-office-activity-dock:opacity-0"
    >
      {isKept && <OfficeFromAfar hour={hour} />}
      {Scene && (
        <AgentOfficeErrorBoundary key={`picture ${attempt}`} onError={fail} fallback={null}>
          <Scene
            agents={agents}
            layout={furnishing.layout}
            stationCount={furnishing.stationCount}
            editor={isTrying ? null : editor}
            hour={hour}
            isReduced={isReduced}
            isSuspended={!isActive}
            view={view}
            onAgentSelect={select}
            onAgentCommand={ask}
            onFailure={fail}
            onPicture={setPicture}
          />
        </AgentOfficeErrorBoundary>
      )}
      {editor ? (
        <FurnishingPanel furnishing={furnishing} editor={editor} scene={scene} isActive={isActive} />
      ) : (
        <OfficeHud {...hud} picture={picture} />
      )}
      {tryAgain && !editor && (
        <div
          role="status"
          className="absolute inset-x-4 top-4 z-5 mx-auto flex w-fit items-center gap-3 rounded-card bg-elevated py-2 pr-2 pl-4 text-small shadow-float"
        >
          {furnishingText("stuck")}
          <Button size="sm" variant="outline" onClick={tryAgain}>
            {t("office.retry")}
          </Button>
        </div>
      )}
      <div
        hidden={editor !== null}
        data-office-view=""
        className="absolute right-4 bottom-4 z-5 flex gap-1 rounded-card bg-elevated p-1 shadow-float"
      >
        <IconTooltip label={t("office.reset")}>
          <Button
            size="icon-sm"
            variant="ghost"
            aria-label={t("office.reset")}
            onClick={() => scene?.applyViewCommand("reset")}
          >
            <Scan aria-hidden />
          </Button>
        </IconTooltip>
        <IconTooltip label={furnishingText("begin")}>
          <Button size="icon-sm" variant="ghost" aria-label={furnishingText("begin")} onClick={furnishing.edit}>
            <Sofa aria-hidden />
          </Button>
        </IconTooltip>
      </div>
      {isKept && <OfficeLoading key={`loading ${attempt}`} scene={scene} isReduced={isReduced} />}
    </div>
  );
}

function OfficeLoading({ scene, isReduced }: { scene: TownSceneAdapter | null; isReduced: boolean }) {
  const { t } = useTranslation("community");
  const { progress, isComplete } = useLoading(scene);
  return (
    <AgentOfficeLoadingOverlay
      copy={t("office.opening")}
      progressLabel={t("office.progress")}
      progress={progress}
      complete={isComplete}
      reducedMotion={isReduced}
    />
  );
}

const viewKeys: Readonly<Record<string, TownViewCommand>> = {
  "+": "zoom-in",
  "=": "zoom-in",
  "-": "zoom-out",
  "0": "reset",
  "[": "rotate-left",
  "]": "rotate-right",
};
/** The view without a mouse. */
function useViewKeys(scene: TownSceneAdapter | null, isOn: boolean): void {
  useEffect(() => {
    if (!scene || !isOn) return undefined;
    const press = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, altKey, target } = event;
      const command = viewKeys[key];
      // Not every keyboard has a key for brackets: there they need Option, or AltGr, which is Ctrl and Alt together.
      const isHeld = key === "[" || key === "]" ? ctrlKey && !altKey : ctrlKey || altKey;
      const isElsewhere = isHeld || metaKey || isEditable(target);
      if (command && !isElsewhere && !event.defaultPrevented) scene.applyViewCommand(command);
    };
    window.addEventListener("keydown", press);
    return () => window.removeEventListener("keydown", press);
  }, [scene, isOn]);
}

/** How far the picture has come: what the models weigh, and at the end the first frame with all of them. */
function useLoading(scene: TownSceneAdapter | null): { progress: number; isComplete: boolean } {
  const [state, setState] = useState({ progress: 12, isComplete: false });
  useEffect(() => {
    const begun = performance.now();
    const look = () => {
      const passed = performance.now() - begun;
      const isReady = scene?.isComplete === true && passed >= OFFICE_LOADING_MINIMUM_MS;
      if (isReady || passed >= OFFICE_LOADING_TIMEOUT_MS) {
        clearInterval(timer);
        setState({ progress: 100, isComplete: true });
      } else setState({ progress: scene ? Math.min(95, 52 + 43 * scene.loaded) : 12, isComplete: false });
    };
    const timer = setInterval(look, 100);
    return () => clearInterval(timer);
  }, [scene]);
  return state;
}
