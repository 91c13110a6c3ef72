import { useEffect, useState, useSyncExternalStore } from "react";
import type { TownMovementIntent } from "../movement.ts";
import { TownActivityRuntime, type TownActivityOffice, type TownActivityRuntimeOptions } from "./activity-runtime.ts";
import type { TownActivityRuntimeResident } from "./state.ts";

export interface TownActivityRuntimeInput {
  /** Absent until one knows what can be reached. */
  office: TownActivityOffice | undefined;
  residents: readonly TownActivityRuntimeResident[];
  isPaused: boolean;
  /** Read once, when the office opens. */
  options?: TownActivityRuntimeOptions;
}
/** What the office's figures do, as long as the office is open. */
export function useTownActivityRuntime({ office, residents, isPaused, options }: TownActivityRuntimeInput): {
  runtime: TownActivityRuntime;
  plans: ReadonlyMap<string, TownMovementIntent>;
} {
  const [runtime] = useState(() => new TownActivityRuntime(options));
  useEffect(() => runtime.open(), [runtime]);
  useEffect(() => runtime.setPaused(isPaused), [runtime, isPaused]);
  useEffect(() => {
    if (office) void runtime.setOffice(office);
  }, [runtime, office]);
  useEffect(() => runtime.setResidents(residents), [runtime, residents]);
  return { runtime, plans: useSyncExternalStore(runtime.subscribe, runtime.plans) };
}
