import { useNavigate } from "@tanstack/react-router";
import { useEffect, useEffectEvent } from "react";
import {
  photoContextActions,
  type PhotoContextHandler,
  type PhotoContextRequest,
} from "#src/components/workspace/photos/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { notifyChatAttachmentLimit } from "#src/stores/chat/attachments.ts";
import { newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";
import { currentChatPrincipal, currentChatPrincipalNamespace } from "#src/stores/chat/principal.ts";
import { selectBlankChat } from "#src/stores/chat/session-selection.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { hasOpenWords } from "#src/hooks/use-words-at-stake.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { resolveLandingAgent, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { ownLife, sessionNumber, standingNow } from "#src/utils/session/index.ts";
import { inLibrary } from "#src/utils/device-files/library-address.ts";
import { useWayToPage } from "./use-way-to-page.ts";

const THUMBNAIL = 120;

/** The folder that a file lies in; "/" for what lies at the top. */
const folderOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf("/"))) || "/";

async function landingAgent() {
  const known = resolveLandingAgent(useWorkspaceStore.getState().agents);
  if (known) return known;
  await useWorkspaceStore.getState().fetchAgents();
  return resolveLandingAgent(useWorkspaceStore.getState().agents);
}

/** Puts photos into the composer of a new chat. False when there is none to put them into. */
async function stageInNewChat(
  { targets, truncated }: PhotoContextRequest,
  { client, deviceSn, isCurrent }: { client: LocalServerClient; deviceSn: string; isCurrent: () => boolean },
): Promise<boolean> {
  const { discardComposerAttachments, toContextAttachment } = await import("#src/components/workspace/chat/index.ts");
  const agent = await landingAgent();
  const subject = currentChatPrincipal()?.sub.trim();
  if (!isCurrent() || !agent || !subject || !selectBlankChat()) return false;
  const draft = newAgentDraftKey(subject, deviceSn, agent.id);
  const { stageComposerAttachment, requestComposerFocus } = useChatStore.getState();
  const outcomes = targets.map((target) =>
    stageComposerAttachment(
      draft,
      toContextAttachment(target, (path) => client.getThumbnailUrl(path, THUMBNAIL)),
      (evicted) => discardComposerAttachments(client, evicted),
    ),
  );
  const added = outcomes.filter((outcome) => outcome === "added").length;
  if (truncated || outcomes.includes("limit")) notifyChatAttachmentLimit(added);
  requestComposerFocus(draft);
  return true;
}

/** Carries out what the photo pages ask of the workspace, for as long as account, device and window are the same. */
export function usePhotoContextNavigation(): void {
  const navigate = useNavigate();
  const mayGo = useEffectEvent(useWayToPage());
  // On another way to the same device the work goes on.
  const deviceSn = useConnectionStore(({ result }) => result?.deviceSn);
  useEffect(() => {
    if (!deviceSn) return;
    const life = ownLife();
    const isMainWindow = desktop()?.window?.role === "main";
    const comeForward = () => isMainWindow && desktop()?.window?.comeForward?.();

    const handle: PhotoContextHandler = async (request, asksUser) => {
      const principal = currentChatPrincipalNamespace();
      const { isOver } = standingNow(() => !life.isOver() && currentChatPrincipalNamespace() === principal);
      const isCurrent = () => !isOver() && useConnectionStore.getState().result?.deviceSn === deviceSn;
      const client = useConnectionStore.getState().result?.client;
      const isMeant =
        request.deviceSn === deviceSn &&
        request.principal === principal &&
        request.sessionEpoch === String(sessionNumber());
      if (!principal || !client || !isCurrent() || !isMeant) return false;
      if (hasOpenWords()) {
        asksUser();
        comeForward();
      }
      if (!(await mayGo())) return undefined;
      if (!isCurrent()) return false;

      if (request.action === "context") {
        const { path } = request.target;
        await navigate(inLibrary(folderOf(path), path));
      } else {
        if (!(await stageInNewChat(request, { client, deviceSn, isCurrent }))) return false;
        await navigate({ to: "/workspace/chat", search: {} });
      }
      if (!isCurrent()) return false;
      comeForward();
      return true;
    };

    const unregister = photoContextActions.register(handle, { fromOtherWindows: isMainWindow });
    return () => {
      life.end();
      unregister();
    };
  }, [deviceSn, navigate]);
}
