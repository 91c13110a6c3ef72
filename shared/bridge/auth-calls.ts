import { text } from "../readers.ts";
import { deviceWindows, group, request } from "./kinds.ts";

/** One window at a time refreshes the session's tokens. */
export const authCalls = group("auth", {
  acquireRefreshLock: request({ answers: text(64), from: deviceWindows }),
  releaseRefreshLock: request({ accepts: text(64), from: deviceWindows }),
});
