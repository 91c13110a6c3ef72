import { recordingLevels, recordingPresence } from "../meeting-recording.ts";
import { group, oneWay, subscription, type WindowRole } from "./kinds.ts";
import { oneOf, record, within } from "../readers.ts";

const pixels = within(-1_000_000, 1_000_000);
/** Where the small window stands on the screen. */
export const widgetPlace = record({ x: pixels, y: pixels });

const widget: readonly WindowRole[] = ["recording-widget"];

/** The small window above all programs, which shows a recording while the main window is out of sight. */
export const recordingWidgetCalls = group("meetingRecordingWidget", {
  /** The page listens, and gets what it has to show. */
  ready: oneWay({ from: widget }),
  command: oneWay({ accepts: oneOf("show-main", "toggle-pause", "finish", "discard"), from: widget }),
  /** The user has moved it. */
  moved: oneWay({ accepts: widgetPlace, from: widget }),
  onState: subscription({ gives: recordingPresence, to: widget, waits: true }),
  onLevels: subscription({ gives: recordingLevels, to: widget }),
});
