import { oneOf } from "../readers.ts";
import { group, subscription } from "./kinds.ts";

/** The small window beside the system's settings, where the user allows what the memory needs. */
export const permissionGuideCalls = group("permissionGuide", {
  onRight: subscription({ gives: oneOf("accessibility", "screenRecording"), to: ["permission-guide"], waits: true }),
});
