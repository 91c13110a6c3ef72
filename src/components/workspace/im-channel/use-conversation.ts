import { useEffect, useEffectEvent, useState } from "react";
import {
  getComposerText,
  setComposerText,
  useComposerText,
} from "#src/components/workspace/chat/composer/composer-text.ts";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { t } from "#src/i18n/imChannel.ts";
import { describeChannelError } from "#src/services/im-channel/failures.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { LocalServerError } from "#src/services/local-server/index.ts";
import { captureDraftScope, getDraft, isDraftScopeActive, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import type { ChannelConversationEvent } from "#src/utils/im-channel/channel.ts";
import { useStanding } from "./use-standing.ts";

const REFRESH_MS = 5000;
const NO_CONVERSATION = 95002;

/** The conversation of one channel, and the message that is being written to it, which outlives the page as in a chat. */
export function useConversation(channelId: number, service: string) {
  const composer = `messenger ${channelId}`;
  const [events, setEvents] = useState<readonly ChannelConversationEvent[]>();
  const [hasFailed, setFailed] = useState(false);
  const draft = useComposerText(composer);
  const [isSending, setSending] = useState(false);
  const [failure, setFailure] = useState<string>();
  const begin = useStanding();
  const setDraft = (text: string) => void setComposerText(composer, text, true);

  const refresh = async () => {
    const client = getCurrentLocalServerClient();
    if (!client || document.hidden) return;
    const { isOver } = begin();
    try {
      const told = await client.listChannelEvents(channelId);
      if (isOver()) return;
      setEvents(told);
      setFailed(false);
    } catch {
      if (!isOver()) setFailed(true);
    }
  };
  const look = useEffectEvent(() => void refresh());
  useEffect(() => {
    const first = setTimeout(() => look());
    return () => clearTimeout(first);
  }, []);
  useLookAgain(REFRESH_MS, () => void refresh());

  const send = async () => {
    const client = getCurrentLocalServerClient();
    const text = draft.trim();
    if (!text || isSending) return;
    if (!client) return setFailure(t("imChannel:error.connectFirst"));
    const { isOver } = begin();
    const scope = captureDraftScope();
    setSending(true);
    setFailure(undefined);
    try {
      await client.sendFeishuMessage(channelId, { text });
      // It has left, whatever is looked at by now. What was written meanwhile stays.
      if (isDraftScopeActive(scope)) {
        if (getComposerText(composer) === draft) setComposerText(composer, "");
      } else if (getDraft(composer, scope) === draft) useDraftStore.getState().setDraft(composer, "", scope);
    } catch (error) {
      console.warn("[im-channel] a message wasn't confirmed", channelId, error instanceof Error ? error.name : "");
      if (!isOver()) setFailure(failureText(error, service));
    }
    if (isOver()) return;
    setSending(false);
    await refresh();
  };
  return { events, hasFailed, refresh, draft, setDraft, isSending, failure, send };
}

function failureText(error: unknown, service: string): string {
  if (isUnclear(error)) return t("imChannel:conversation.sendOutcomeUnknown");
  const isNew = error instanceof LocalServerError && error.code === NO_CONVERSATION;
  if (isNew) return t("imChannel:error.noFeishuConversation", { service });
  return describeChannelError(error, t("imChannel:error.sendFailed"));
}
