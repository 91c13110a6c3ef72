import { either, constant, flag, type ReadBy, record, text } from "../readers.ts";
import { pageNotification, preferenceSnapshot } from "../notifications/notice.ts";
import { type DesktopNotificationPermission, notificationPermission } from "../notifications/permission.ts";
import { group, mainWindow, request, subscription } from "./kinds.ts";

const id = text(512);

/** What a notice that was pressed leads to, when neither a conversation nor a transfer. */
const notificationOpen = either(
  either(
    record({
      target: constant("camera.event"),
      cameraId: id,
      eventId: id,
      deviceSn: id,
      notificationId: id,
    }),
    record({ target: constant("meeting-records") }),
  ),
  either(record({ target: constant("desktop-pet") }), record({ notificationId: id })),
);
export type NotificationOpen = ReadBy<typeof notificationOpen>;

const untrusted: DesktopNotificationPermission = { status: "unknown", appName: "" };

/** The system tells of what happens while the user looks elsewhere. */
export const notificationCalls = group("notifications", {
  /** Whether the system has shown it. */
  show: request({ accepts: pageNotification, answers: flag, refused: false, from: mainWindow }),
  getPermissionStatus: request({ answers: notificationPermission, refused: untrusted, from: mainWindow }),
  /** Asks the user, if the system has never done so. */
  requestPermission: request({ answers: notificationPermission, refused: untrusted, from: mainWindow }),
  /** Whether the system's settings opened. */
  openSystemSettings: request({ answers: flag, refused: false, from: mainWindow }),
  openAppSettings: request({ answers: flag, refused: false, from: mainWindow }),
  syncPreferences: request({ accepts: preferenceSnapshot, answers: flag, refused: false, from: mainWindow }),
  onOpen: subscription({ gives: notificationOpen, to: mainWindow, waits: true }),
});
