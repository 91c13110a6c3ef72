import { isRecord, list, listOrNull, type Reader } from "#shared/readers.ts";
import {
  type DesktopNotificationPreference,
  desktopNotificationPreferenceEnabled,
  LEGACY_KIND_FALLBACK,
  preference,
} from "#shared/notifications/notice.ts";
import { ApiError, isApiError, request } from "../account/cloud-request.ts";

/** Some rows name no kind with an empty one: they are for the whole category. */
const row: Reader<DesktopNotificationPreference> = (value) => {
  if (!isRecord(value) || value["kind"]) return preference(value);
  const { kind: _, ...whole } = value;
  return preference(whole);
};
export const notificationPreferences = list(row);
const answered = listOrNull(row);

async function ask(options?: { method: string; body: unknown }): Promise<DesktopNotificationPreference[]> {
  const answer = await request("/v1/api/notifications/preferences", { markSessionExpiredOn401: false, ...options });
  const items = isRecord(answer.data) ? answered(answer.data["items"]) : undefined;
  if (!items) throw new ApiError(200, answer);
  return items;
}

/** What the account wants to hear of. A cloud that keeps no such list has nothing against anything. */
export async function listNotificationPreferences(): Promise<DesktopNotificationPreference[]> {
  try {
    return await ask();
  } catch (error) {
    if (isApiError(error) && error.status === 404) return [];
    throw error;
  }
}

/** Changes some of it, and answers all of it. */
export const updateNotificationPreferences = (
  rows: readonly DesktopNotificationPreference[],
): Promise<DesktopNotificationPreference[]> => ask({ method: "PUT", body: { items: rows } });

/** Whether notices of one kind of agents' work are on, by its own switch or by one that it follows. */
export const agentPushKindEnabledInPreferences = (
  kind: string,
  preferences: readonly DesktopNotificationPreference[],
): boolean => desktopNotificationPreferenceEnabled({ category: "agent", channel: "push", kind }, preferences);

/** The rows that switch one kind and leave the finer ones that follow it as they are. */
export function switchedAgentPushKind(
  kind: string,
  enabled: boolean,
  preferences: readonly DesktopNotificationPreference[],
): DesktopNotificationPreference[] {
  const row = (of: string, isOn: boolean) => ({ category: "agent", channel: "push", kind: of, enabled: isOn }) as const;
  const finer = Object.entries(LEGACY_KIND_FALLBACK)
    .filter(([, older]) => older === kind)
    .filter(
      ([one]) =>
        !preferences.some((known) => known.category === "agent" && known.channel === "push" && known.kind === one),
    );
  return [row(kind, enabled), ...finer.map(([one]) => row(one, agentPushKindEnabledInPreferences(one, preferences)))];
}
