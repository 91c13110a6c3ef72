import { isRecord, list, type Reader } from "#shared/readers.ts";
import { type DesktopNotificationPreference, preference } from "#shared/notifications/notice.ts";
import { ApiError, isApiError, request } from "../account/cloud-request.ts";

/** Some rows name no kind with an empty one: they are for the whole category. */
const row: Reader<DesktopNotificationPreference> = (value) => {
  if (!isRecord(value) || value["kind"]) return preference(value);
  const { kind: _, ...whole } = value;
  return preference(whole);
};
export const notificationPreferences = list(row);

/** What the account wants to hear of. A cloud that keeps no such list has nothing against anything. */
export async function listNotificationPreferences(): Promise<DesktopNotificationPreference[]> {
  try {
    const answer = await request("/v1/api/notifications/preferences", { markSessionExpiredOn401: false });
    const items = isRecord(answer.data) ? notificationPreferences(answer.data["items"]) : undefined;
    if (!items) throw new ApiError(200, answer);
    return items;
  } catch (error) {
    if (isApiError(error) && error.status === 404) return [];
    throw error;
  }
}
