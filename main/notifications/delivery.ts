import type { Notifications } from "#platform/services.ts";
import type { Log } from "#platform/shell.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import {
  type DesktopNotificationPreference,
  desktopNotificationPreferenceEnabled,
  type DesktopNotificationTarget,
  type DesktopSystemNotification,
} from "#shared/notifications/notice.ts";

const DEDUPE_TTL_MS = 24 * 3_600_000;
const MAX_RETAINED_NOTIFICATIONS = 200;

/** "retry": the system failed, and the same notice may be shown later. */
export type Delivery = "shown" | "skipped" | "retry";

type Around = {
  system: Notifications | undefined;
  /** Whether the user looks at the main window. */
  isWatched: () => boolean;
  /** Whether they look at the very thing that a notice leads to, in another window. */
  isSeen: (target: DesktopNotificationTarget | undefined) => boolean;
  open: (target: DesktopNotificationTarget | undefined) => void;
  log: Log;
};

/** Shows each event once, to the account whose session it is, and leads there when it is pressed. */
export class NotificationDelivery {
  readonly #around: Around;
  /** By event: when it was shown. */
  readonly #told = new BoundedMap<string, number>(MAX_RETAINED_NOTIFICATIONS);
  readonly #shown: BoundedMap<string, DesktopNotificationTarget | undefined>;
  #session = 0;
  /** None as long as the user's wishes aren't known. */
  preferences: readonly DesktopNotificationPreference[] | undefined;

  constructor(around: Around) {
    this.#around = around;
    const { system } = around;
    this.#shown = new BoundedMap(MAX_RETAINED_NOTIFICATIONS, (_, id) => system?.dismiss(id));
    system?.onPressed(({ id }) => {
      if (!this.#shown.has(id)) return;
      const target = this.#shown.get(id);
      this.#shown.delete(id);
      system.dismiss(id);
      around.open(target);
    });
    system?.onDismissed((id) => this.#shown.delete(id));
  }

  async deliver(notice: DesktopSystemNotification): Promise<Delivery> {
    const { system, isWatched, isSeen, log } = this.#around;
    const { eventId, title, body, target, preference } = notice;
    const session = this.#session;
    await system?.refreshFocus();
    if (session !== this.#session) return "skipped";
    // Nobody has to be told later either.
    if (isSeen(target)) return "shown";
    if (!system || isWatched() || !desktopNotificationPreferenceEnabled(preference, this.preferences)) return "skipped";
    const toldAt = this.#told.get(eventId);
    if (toldAt !== undefined && Date.now() - toldAt < DEDUPE_TTL_MS) return "skipped";
    this.#told.set(eventId, Date.now());
    this.#shown.set(eventId, target);
    if (await system.show({ id: eventId, title, body })) {
      log("info", `[desktop-notification] delivered ${eventId}`);
      return "shown";
    }
    this.#told.delete(eventId);
    this.#shown.delete(eventId);
    log("warning", `[desktop-notification] delivery failed ${eventId}`);
    return "retry";
  }

  /** Another account mustn't read what was for this one, and a press on it leads nowhere any more. */
  endSession(): void {
    this.#session += 1;
    this.preferences = undefined;
    for (const id of this.#shown.keys()) this.#around.system?.dismiss(id);
    this.#shown.clear();
  }
}
