import { playTransfers } from "../transfers/mix.ts";
import type { Mix } from "./run.ts";

/** Folders that go to a device and back while lines, answers, tokens and the process itself are lost. */
export const mix: Mix = { times: 30, play: playTransfers };
