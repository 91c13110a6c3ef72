import type { Permission } from "#platform/shell.ts";

/**
 * What the application's own pages may use of the computer; no other page gets anything. A request for the camera, also
 * together with the microphone, is refused.
 */
const permitted: ReadonlySet<Permission> = new Set([
  "clipboard-write",
  "notifications",
  "microphone",
  // Elsewhere the sound of a meeting comes with the screen. The browser asks its user each time.
  ...(process.platform === "linux" ? [] : ["display-capture" as const]),
]);

export const pagePermitted = (permission: Permission): boolean => permitted.has(permission);
