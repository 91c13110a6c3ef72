import { filledText, oneOf, optional, record, text } from "../readers.ts";
import { group, mainWindow, request, subscription } from "./kinds.ts";

/** A second of sound has 43 KB. Nothing that is said comes near this. */
export const LONGEST_VOICE_MESSAGE = 1024 * 1024;

const id = filledText(128);

/** The line to the cloud's voice. A page opens it only to the cloud of the application's own settings. */
export const realtimeVoiceCalls = group("realtimeVoice", {
  /** Answers the id of the socket. `taskId` names the attempt in the log. */
  open: request({
    accepts: record({ id, url: filledText(2048), token: filledText(16_384), taskId: text(200) }),
    answers: id,
    from: mainWindow,
  }),
  send: request({ accepts: [id, text(LONGEST_VOICE_MESSAGE)], from: mainWindow }),
  close: request({ accepts: id, from: mainWindow }),
  onEvent: subscription({
    gives: record({
      id,
      type: oneOf("open", "message", "error", "close"),
      data: optional(text(LONGEST_VOICE_MESSAGE)),
    }),
    to: mainWindow,
  }),
});
