import { filledText, list, optional, or, record, type ReadBy } from "#shared/readers.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { addressOf, ask } from "./ask.ts";

const entry = record({
  id: filledText(512),
  started_at: optional(filledText(64)),
  archived_at: optional(filledText(64)),
  reason: optional(filledText(64)),
  title: optional(filledText(400)),
});
const view = record({ current: or(entry, null), archived: or(list(entry), []) });
/** The conversations in which an app's own agent speaks with the user. */
export type AppSessions = ReadBy<typeof view>;

/** Undefined for a device that keeps none for its apps. */
export async function fetchAppSessions(client: LocalServerClient, app: string): Promise<AppSessions | undefined> {
  if (!app.trim()) return undefined;
  try {
    return await ask(client, addressOf(app.trim(), "/sessions"), view);
  } catch (error) {
    if (httpStatusOf(error) === 404) return undefined;
    throw error;
  }
}

const rotated = record({ session_id: filledText(512), previous_session_id: optional(filledText(512)) });

/** Puts the conversation away, and the device begins another one. */
export const rotateAppSession = (client: LocalServerClient, app: string, reason = "manual") =>
  ask(client, addressOf(app.trim(), "/sessions/rotate"), rotated, {
    method: "POST",
    body: { reason },
    timeoutMs: 30_000,
  });

const bound = record({ session_id: filledText(512) });

/** Names the conversation of an app. Answers the one that the device then keeps, which another client may have named. */
export const bindAppSession = async (client: LocalServerClient, app: string, session_id: string): Promise<string> =>
  (await ask(client, addressOf(app, "/dedicated-session"), bound, { method: "PUT", body: { session_id } })).session_id;
