import { useEffect, useRef } from "react";
import type { TownSceneAdapter } from "../infrastructure/scene/adapter.ts";

/** An agent from near, as it is in the office right now. */
export function OfficeAgentPortrait({ scene, agentId }: { scene: TownSceneAdapter; agentId: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => scene.showPortrait(agentId, canvas.current!), [scene, agentId]);
  return <canvas ref={canvas} aria-hidden width={372} height={168} className="block h-42 w-full bg-fill" />;
}
