import { oneOf, or, type ReadBy, record, text } from "../readers.ts";

/** What the system says of this application's notices. Only macOS has a say in it. */
export const notificationPermission = record({
  status: or(oneOf("not-determined", "granted", "denied", "unsupported", "unknown"), "unknown" as const),
  /** As the user finds the application in the system's settings. */
  appName: or(text(200), ""),
});
export type DesktopNotificationPermission = ReadBy<typeof notificationPermission>;
export type PermissionStatus = DesktopNotificationPermission["status"];
