import { playTransfers } from "../transfers/mix.ts";
import type { Mix } from "./run.ts";

/** A recording and a folder that go to a device, and the folder back, while lines, answers, tokens and the process itself are lost. */
export const mix: Mix = { times: 30, play: playTransfers };
