import {
  constant,
  count,
  either,
  flag,
  list,
  matching,
  oneOf,
  optional,
  type ReadBy,
  record,
  sound,
} from "../readers.ts";
import { shownText } from "./texts.ts";
import { transferNoticeCopy } from "./transfer-copy.ts";

/** Turn ids alone have up to 512 characters. */
const MAX_EVENT_ID_LENGTH = 640;
const MAX_KIND_LENGTH = 128;
const MAX_TARGET_ID_LENGTH = 512;
export const MAX_TITLE_LENGTH = 80;
export const MAX_BODY_LENGTH = 240;
const MAX_PREFERENCES = 256;

const identifier = (cap: number) => matching(/^[\w.:@-]+$/, cap);
const targetId = identifier(MAX_TARGET_ID_LENGTH);
const kind = identifier(MAX_KIND_LENGTH);
const category = oneOf(..."system agent meeting calendar camera connector device account billing app store".split(" "));
const channel = oneOf("push", "in_app", "email");

/** What a click on a notice opens. */
export const notificationTarget = either(
  either(
    record({
      type: constant("camera.event"),
      cameraId: identifier(64),
      eventId: identifier(64),
      deviceSn: identifier(128),
      notificationId: targetId,
    }),
    sound(
      record({
        type: constant("agent.session"),
        agentId: targetId,
        sessionId: targetId,
        deviceSn: optional(targetId),
        turnId: optional(targetId),
        notificationId: optional(targetId),
      }),
      { deviceSn: targetId, notificationId: targetId },
    ),
  ),
  either(
    either(
      record({ type: constant("task-center"), tab: oneOf("upload", "download"), taskId: targetId }),
      record({ type: constant("notification-center"), notificationId: targetId }),
    ),
    either(record({ type: constant("desktop-pet") }), record({ type: constant("meeting-records") })),
  ),
);
export type DesktopNotificationTarget = ReadBy<typeof notificationTarget>;

/** The user's switch that a notice depends on. */
const preferenceSelector = sound(record({ category, channel, kind: optional(kind) }), { kind });
export type DesktopNotificationPreferenceSelector = ReadBy<typeof preferenceSelector>;

const fields = {
  /** One event is told once. */
  eventId: identifier(MAX_EVENT_ID_LENGTH),
  category,
  kind,
  severity: oneOf("info", "result", "warning", "critical"),
  title: shownText(MAX_TITLE_LENGTH),
  body: shownText(MAX_BODY_LENGTH),
  target: optional(notificationTarget),
  preference: optional(preferenceSelector),
};
const places = { target: notificationTarget, preference: preferenceSelector };

/** A notice whose target or switch can't be read isn't shown without it. */
export const desktopNotification = sound(record(fields), places);
export type DesktopSystemNotification = ReadBy<typeof desktopNotification>;

/** As a page sends it: with the account session under which it was made. */
export const pageNotification = sound(record({ ...fields, sessionEpoch: count }), places);
export type PageNotification = ReadBy<typeof pageNotification>;

/** One switch of the user's: for a kind, or without one for the whole category. */
export const preference = sound(record({ category, channel, kind: optional(kind), enabled: flag }), { kind });
export type DesktopNotificationPreference = ReadBy<typeof preference>;

/** What the page knows of the user's wishes, and its words for notices that the host makes itself. */
export const preferenceSnapshot = record({
  ready: flag,
  sessionEpoch: count,
  items: list(preference, MAX_PREFERENCES),
  transferCopy: optional(transferNoticeCopy),
});
export type DesktopNotificationPreferenceSnapshot = ReadBy<typeof preferenceSnapshot>;

/** A newer, finer kind follows the switch of the older one as long as it has none of its own. */
export const LEGACY_KIND_FALLBACK: Readonly<Record<string, string>> = {
  "agent.cron": "agent.task.done",
  "meeting.summary": "meeting.summary.done",
};

type Row = { category: string; channel: string; kind?: string | undefined; enabled: boolean };

/** Whether the user wants to hear of this. Nothing is known without preferences. */
export function desktopNotificationPreferenceEnabled(
  selector: { category: string; channel: string; kind?: string | undefined } | undefined,
  preferences: readonly Row[] | undefined,
): boolean {
  if (!selector) return true;
  if (!preferences) return false;
  const of = (kind: string | undefined) =>
    preferences.find(
      (row) =>
        row.category === selector.category && row.channel === selector.channel && (row.kind || undefined) === kind,
    );
  const older = selector.kind === undefined ? undefined : LEGACY_KIND_FALLBACK[selector.kind];
  const row = of(selector.kind) ?? (older === undefined ? undefined : of(older)) ?? of(undefined);
  return row?.enabled ?? true;
}
