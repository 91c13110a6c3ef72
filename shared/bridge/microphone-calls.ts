import { flag } from "../readers.ts";
import { chatWindows, group, request } from "./kinds.ts";

export const microphoneCalls = group("microphone", {
  /** Shows where the system's owner lets applications hear. Answers whether that opened. */
  openSystemSettings: request({ answers: flag, refused: false, from: chatWindows }),
});
