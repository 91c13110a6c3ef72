import { useNavigate, useRouter } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { waitAtMost } from "#shared/within-time.ts";
import { reviewCloudConsent } from "#src/components/privacy/review-consent.ts";
import { getComposerText, setComposerText } from "#src/components/workspace/chat/composer/composer-text.ts";
import { firstTool } from "#src/services/guide/connected-focus.ts";
import { connectedServices } from "#src/services/connectors/recommended.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useConnectorCatalogue } from "#src/stores/connectors/catalogue.ts";
import { knownConnectorSources } from "#src/stores/connectors/sources.ts";
import { DeclinedError, GuideConversation } from "#src/stores/guide/conversation.ts";
import { GUIDE_DRAFT, leaveAlone } from "#src/stores/guide/entry.ts";
import { handOver, oweHandover } from "#src/stores/guide/handover.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { useVoiceLife } from "./use-voice-life.ts";

/** How long the way into the workspace waits for the chat that begins there. */
const CHAT_PATIENCE = 2000;

async function askForConsent(): Promise<void> {
  if (!(await reviewCloudConsent(undefined))) throw new DeclinedError();
}

const accountName = () => {
  const { nickname, name } = useAuthStore.getState().userInfo ?? {};
  return nickname?.trim() || name;
};

const connectors = () => connectedServices(knownConnectorSources().providers, getRegion());

/** What was said stands in the field. */
function keep(said: string): void {
  const typed = getComposerText(GUIDE_DRAFT).trim();
  if (typed !== said) setComposerText(GUIDE_DRAFT, typed ? `${typed} ${said}` : said);
}

/** The first talk with one device, and the way from there into the workspace. */
export function useGuide(deviceSn: string) {
  const navigate = useNavigate();
  const router = useRouter();
  const [talk] = useState(() => new GuideConversation({ deviceSn, accountName, connectors, askForConsent, keep }));
  const { reply, isBusy, failure } = useStore(talk.store);
  useVoiceLife(talk);
  // The talk speaks of what the user has connected.
  useConnectorCatalogue();
  useEffect(() => {
    void talk.open();
    return () => talk.end();
  }, [talk]);

  const leave = (conversationId?: string) =>
    conversationId
      ? navigate({
          to: "/workspace/chat/$agentId",
          params: { agentId: "main" },
          search: { conversationId },
          replace: true,
        })
      : navigate({ to: "/workspace/chat", replace: true });

  const finish = async () => {
    const ended = await talk.complete();
    if (!ended) return;
    oweHandover(deviceSn, ended.talk, ended.isSettled, firstTool(connectors()));
    const chat = handOver();
    const ready = await waitAtMost(CHAT_PATIENCE, chat);
    await leave(ready ?? undefined);
    if (ready) return;
    const late = await chat;
    // Who has gone on to something else finds it among the chats.
    if (late && router.state.location.pathname === "/workspace/chat") await leave(late);
  };

  return {
    voice: talk.voice,
    reply,
    isBusy,
    failure,
    answer: (text: string) => talk.answer(text),
    retry: () => void talk.open(),
    finish: () => void finish(),
    skip: () => {
      oweHandover(deviceSn, undefined);
      void handOver();
      leaveAlone(deviceSn);
      void leave();
    },
  };
}
