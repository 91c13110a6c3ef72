import { useEffect, useRef } from "react";
import { laterModule } from "#src/hooks/later-module.ts";
import type { PresenceInputs } from "./shared-presence.ts";

const usePresence = laterModule(
  () => import("./shared-presence.ts"),
  () => undefined,
);

/** Absent flags are false. While it is paused nobody can see it, and it costs nothing. */
export type DispatchPresenceSceneProps = Omit<PresenceInputs, "startSeated" | "isPaused"> &
  Partial<Pick<PresenceInputs, "startSeated" | "isPaused">>;
/** One agent at its desk, from near. It runs in, sits down, and screen and lamp tell how its work stands. */
export function DispatchPresenceScene3D(props: DispatchPresenceSceneProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const view = useRef<{ set(inputs: PresenceInputs): void; end(): void }>(null);
  const module = usePresence();
  const { agentId, characterProfileId, state, toolName, accent, hour, reducedMotion } = props;
  const { startSeated = false, isPaused = false } = props;
  const latest = useRef<PresenceInputs>(null);
  useEffect(() => {
    latest.current = {
      agentId,
      characterProfileId,
      state,
      toolName,
      accent,
      hour,
      reducedMotion,
      startSeated,
      isPaused,
    };
    view.current?.set(latest.current);
  }, [agentId, characterProfileId, state, toolName, accent, hour, reducedMotion, startSeated, isPaused]);
  useEffect(() => {
    const shown = module?.ensureSharedPresence()?.add(canvas.current!, latest.current!);
    view.current = shown ?? null;
    return () => {
      view.current = null;
      shown?.end();
    };
  }, [module]);
  return <canvas ref={canvas} aria-hidden className="block size-full outline-none" />;
}
