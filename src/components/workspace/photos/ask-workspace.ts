import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { currentChatPrincipalNamespace } from "#src/stores/chat/principal.ts";
import { sessionNumber, standingNow } from "#src/utils/session/index.ts";
import { MOST_TARGETS, photoContextActions, type PhotoContextRequest } from "./photo-context-actions.ts";

/**
 * Has the workspace, in this window or another one, show the first of these in its folder, or take them into a new chat.
 * Answers whether it did; nothing when its user is asked there first, or the account has changed meanwhile.
 */
export async function askWorkspace(
  client: Pick<LocalServerClient, "deviceSn">,
  action: PhotoContextRequest["action"],
  items: readonly MediaItem[],
): Promise<boolean | undefined> {
  const principal = currentChatPrincipalNamespace();
  const { isOver } = standingNow(() => currentChatPrincipalNamespace() === principal);
  const targets = items.slice(0, MOST_TARGETS).map(({ path, filename, file_type }) => ({
    path,
    name: filename,
    fileType: file_type === FileType.Video ? FileType.Video : FileType.Image,
    isDir: false as const,
  }));
  const [target] = targets;
  if (!principal || !target) return false;
  const truncated = items.length > targets.length;
  const { deviceSn } = client;
  const isDone = await photoContextActions.request({
    action,
    deviceSn,
    principal,
    sessionEpoch: String(sessionNumber()),
    target,
    targets,
    truncated,
  });
  return isOver() ? undefined : isDone;
}
