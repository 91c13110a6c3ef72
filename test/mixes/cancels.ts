import { playCancels } from "../transfers/cancels.ts";
import type { Mix } from "./run.ts";

/** Downloads that are cancelled, fifty at a time. */
export const mix: Mix = { times: 20, play: playCancels };
