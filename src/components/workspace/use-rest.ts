import { laterModule } from "#src/hooks/later-module.ts";

/** The rest of the workspace comes in one piece, and is drawn at once. */
export const useRest = laterModule(() => import("./rest.ts"));
