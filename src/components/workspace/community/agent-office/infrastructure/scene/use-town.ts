import { useEffect, useMemo, useState } from "react";
import type { TownActivityOffice } from "../../activities/runtime/activity-runtime.ts";
import { OFFICE_FURNITURE_CATALOG } from "../../application/default-layouts.ts";
import { safeOriginsOf } from "../../layouts/unreachable.ts";
import { type PlannedTown, type Town, TownKeeper } from "../../walking/town-keeper.ts";
import { findTownWays } from "../../walking/ways.ts";
import type { TownSceneAdapter } from "./adapter.ts";

/** The office that stands, and what its figures may ask about it. It follows the planned one as soon as that has ways. */
export function useTown(scene: TownSceneAdapter | null, planned: PlannedTown) {
  const [keeper] = useState(() => new TownKeeper({ findWays: findTownWays }));
  const [{ town, answers }, setTown] = useState<{ town?: Town | undefined; answers?: PlannedTown | undefined }>({});
  useEffect(
    () =>
      scene
        ? keeper.open((now) => {
            scene.setTown(now);
            setTown({ town: now, answers: keeper.wanted });
          })
        : undefined,
    [scene, keeper],
  );
  useEffect(() => {
    if (scene) keeper.want(planned);
  }, [scene, keeper, planned]);

  const { layout, world } = town ?? {};
  const office = useMemo((): TownActivityOffice | undefined => {
    if (!layout || !world) return undefined;
    // Found anew, the ways are others, and the office is the same.
    const ways = () => keeper.town?.ways;
    return {
      layout,
      catalog: OFFICE_FURNITURE_CATALOG,
      safeOrigins: safeOriginsOf(world.room),
      reachability: { isReachable: ({ origins, resource }) => ways()?.isReachable(origins, resource.approach) ?? true },
      navigation: {
        resolveReachablePoint: (request) => {
          const own = ways();
          return own ? own.resolveReachablePoint(request) : request.candidates[0];
        },
      },
    };
  }, [keeper, layout, world]);
  /** What was planned last stands, or can't be built. */
  const isCurrent = answers?.world.sourceKey === planned.world.sourceKey;
  const isStuck = isCurrent && town !== undefined && town.world.sourceKey !== planned.world.sourceKey;
  return { keeper, town, office, isCurrent, isStuck };
}
