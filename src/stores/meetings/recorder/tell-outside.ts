import { standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { pause } from "#src/utils/pause.ts";
import { knowsWishes } from "../../notifications/preferences.ts";
import { showDesktopNotificationWithTimeout } from "../../notifications/show.ts";

/** A page that has just begun doesn't know yet what the user wants to hear of. */
const LOOKS = 60;
const LOOK_MS = 500;

/**
 * Who is in another program hears what becomes of their recording, too. A press leads to the meetings. The host shows
 * nothing to whoever looks at the page.
 */
export async function tellOutside(event: string, title: string, body: string): Promise<void> {
  const { isOver } = standingNow();
  for (let look = 0; look < LOOKS && !knowsWishes(); look++) await pause(LOOK_MS);
  if (isOver() || !tokenStorage.hasSession()) return;
  const isShown = await showDesktopNotificationWithTimeout({
    eventId: `meeting-recording:${event}:${Date.now()}`,
    category: "agent",
    kind: "meeting.recording.ended",
    severity: "warning",
    title,
    body,
    target: { type: "meeting-records" },
    preference: { category: "agent", channel: "push", kind: "meeting.summary" },
  });
  if (!isShown) console.info(`[meeting] recording notification was not shown: ${event}`);
}
