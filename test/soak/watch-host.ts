/** Loaded before the host's own code, so that it sees every timer. */
import { watchTimers } from "./live-timers.ts";

watchTimers();
