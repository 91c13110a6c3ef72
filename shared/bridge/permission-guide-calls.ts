import { oneOf, text } from "../readers.ts";
import { group, request } from "./kinds.ts";

/** The small window beside the system's settings, where the user allows what the memory needs. */
export const permissionGuideCalls = group("permissionGuide", {
  /** The one for which it stands there. */
  right: request({ answers: oneOf("accessibility", "screenRecording"), refused: null, from: ["permission-guide"] }),
  /** The program that the user has to allow; empty while nobody knows. */
  program: request({ answers: text(200), refused: "", from: ["permission-guide"] }),
});
