import { officeModelSizes, type OfficeModelPath } from "../../src/components/workspace/community/agent-office/domain/model-sizes.ts";
import type { Shade } from "./kit/shade.ts";
import { sized } from "./kit/thing.ts";
import type { Part } from "./kit/write.ts";
import { models as heritage } from "./outside/heritage.ts";
import { models as houses } from "./outside/houses.ts";
import { models as nature } from "./outside/nature.ts";
import { models as shops } from "./outside/shops.ts";
import { models as street } from "./outside/street.ts";
import { models as bathroom } from "./things/bathroom.ts";
import { models as kitchen } from "./things/kitchen.ts";
import { models as lounge } from "./things/lounge.ts";
import { models as sport } from "./things/sport.ts";
import { models as study } from "./things/study.ts";
import { models as work } from "./things/work.ts";

type Recipes = Partial<Record<OfficeModelPath, () => Part[]>>;
/** Walls are large: their shade reaches farther, and has fewer corners to hold on to. */
const building: Shade = { edge: 2.2, reach: 0.9 };

/** All rooms of the recipes, by the file that holds them: when one changes, only its models are made anew. */
export const rooms: Record<string, { models: Recipes; shade?: Shade }> = {
  "things/bathroom.ts": { models: bathroom },
  "things/kitchen.ts": { models: kitchen },
  "things/lounge.ts": { models: lounge },
  "things/sport.ts": { models: sport },
  "things/study.ts": { models: study },
  "things/work.ts": { models: work },
  "outside/heritage.ts": { models: heritage, shade: building },
  "outside/houses.ts": { models: houses, shade: building },
  "outside/nature.ts": { models: nature },
  "outside/shops.ts": { models: shops, shade: building },
  "outside/street.ts": { models: street },
};

/** A model in exactly the size that the office reckons with. A road keeps its origin, by which the scene places it. */
export function modelParts(path: OfficeModelPath, make: () => Part[]): Part[] {
  return path.includes("city-road") ? make() : sized([...officeModelSizes[path]], ...make());
}
