import { aiHost, aiHostSnapshot, aiHostStatus } from "../ai-host.ts";
import { nullable } from "../readers.ts";
import { group, mainWindow, request } from "./kinds.ts";

/** Gives the coding agents on this computer the application's own tools, and takes them away again. */
export const aiHostCalls = group("aiHosts", {
  snapshot: request({ answers: nullable(aiHostSnapshot), refused: null, from: mainWindow }),
  enable: request({ accepts: aiHost, answers: nullable(aiHostStatus), refused: null, from: mainWindow }),
  disable: request({ accepts: aiHost, answers: nullable(aiHostStatus), refused: null, from: mainWindow }),
});
