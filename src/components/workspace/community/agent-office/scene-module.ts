import { useEffect, useState } from "react";
import { ownLife } from "#src/utils/session/index.ts";

type SceneModule = typeof import("./infrastructure/scene/office-scene.tsx");
let loading: Promise<SceneModule> | undefined;
let loaded: SceneModule | undefined;

/** The 3D engine comes with the first visit, or when somebody is about to open the office. A failure is no last word. */
export function loadOfficeScene(): Promise<SceneModule> {
  loading ??= import("./infrastructure/scene/office-scene.tsx").then(
    (module) => (loaded = module),
    (error: unknown) => {
      loading = undefined;
      throw error;
    },
  );
  return loading;
}

/** Whoever wants it again after a failure has another try. */
export function useOfficeScene(isWanted: boolean, onFailure: (error: unknown) => void) {
  const [module, setModule] = useState(loaded);
  useEffect(() => {
    if (!isWanted) return undefined;
    const { isOver, take, end } = ownLife();
    loadOfficeScene().then(
      (now) => take(now, setModule),
      (error: unknown) => !isOver() && onFailure(error),
    );
    return end;
  }, [isWanted, onFailure]);
  return isWanted ? module : undefined;
}
