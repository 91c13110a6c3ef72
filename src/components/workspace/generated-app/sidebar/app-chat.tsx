import { MessageCircleOff } from "lucide-react";
import { useEffect, useEffectEvent, useMemo } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { getComposerText, setComposerText } from "#src/components/workspace/chat/composer/composer-text.ts";
import { PrivateAgentPathProvider } from "#src/components/workspace/chat/index.ts";
import { useDeviceBack } from "#src/components/ui/use-device-back.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import { buildAppSidebarContext, findPickedElementAttachment } from "#src/utils/chat/context.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { PutIntoComposer } from "#src/stores/context-chat/index.ts";
import { hiddenAgents } from "#src/stores/workspace/hidden-agents.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import type { PickedElement } from "../app-frame.tsx";
import { SessionChat } from "../chat/session-chat.tsx";
import { NothingHere } from "./nothing-here.tsx";
import type { AppSession } from "./use-app-session.ts";

/** Something for the composer. It isn't sent. */
export type Offer = { text: string } | { element: PickedElement } | { put: PutIntoComposer };

const isElement = ({ appElement }: MessageAttachment) => appElement !== undefined;

function putIntoComposer(key: string, offer: Offer): void {
  const chat = useChatStore.getState();
  if ("put" in offer) offer.put(key);
  else if ("text" in offer) {
    // What the user has begun to write stays.
    const before = getComposerText(key).trim();
    setComposerText(key, before ? `${before}\n\n${offer.text}` : offer.text);
  } else {
    const { element } = offer;
    // A message is about one thing.
    if (chat.composerAttachmentKey === key) {
      const at = chat.pendingAttachments.findIndex(isElement);
      if (at >= 0) chat.removePendingAttachment(at);
    }
    chat.stageComposerAttachment(key, {
      type: "element",
      name: element.text || `<${element.tag}>`,
      appElement: element,
    });
  }
  chat.requestComposerFocus(key);
}

type AppChatProps = {
  session: AppSession;
  appName: string;
  title: string;
  offered: readonly Offer[];
  onOffersTaken: () => void;
};

/** The conversation with the app's own agent. */
export function AppChat({ session, appName, title, offered, onOffersTaken }: AppChatProps) {
  const { t } = useTranslation(["common", "apps"]);
  const sessionId = session.status === "ready" ? session.sessionId : undefined;
  const found = session.status === "ready" ? session.agent : undefined;
  // An agent that works for the app alone has its name, also after that was changed.
  const agent = useMemo(
    () => (found && hiddenAgents.has(found.id) ? { ...found, name: title } : found),
    [found, title],
  );
  const onOffers = useEffectEvent((to: string, offers: readonly Offer[]) => {
    for (const offer of offers) putIntoComposer(to, offer);
    onOffersTaken();
  });
  useEffect(() => {
    if (sessionId !== undefined && offered.length > 0) onOffers(sessionId, offered);
  }, [sessionId, offered]);
  useDeviceBack(() => {
    if (session.status === "error") session.retry();
  });
  if (session.status === "error")
    return (
      <NothingHere icon={MessageCircleOff} title={t("apps:chatSidebar.resolveFailed")}>
        <p className="text-footnote wrap-anywhere text-tertiary">{session.error}</p>
        <Button variant="outline" size="sm" onClick={session.retry}>
          {t("common:retry")}
        </Button>
      </NothingHere>
    );
  if (session.status === "resolving" || !agent)
    return (
      <div role="status" aria-label={t("apps:chatSidebar.opening")} className="grid flex-1 place-items-center">
        <Mark state="working" size={26} />
      </div>
    );
  return (
    <PrivateAgentPathProvider agentId={agent.id} label={title}>
      <SessionChat
        key={session.sessionId}
        agent={agent}
        conversationId={session.sessionId}
        entryId="app_sidebar"
        intro={
          <div className="flex flex-1 flex-col items-center justify-center px-8 text-center">
            <p className="text-body font-medium">{title}</p>
            <p className="mt-1 max-w-[38ch] text-small text-balance text-secondary">{t("apps:chatSidebar.empty")}</p>
          </div>
        }
        context={(files) => {
          const element = findPickedElementAttachment(files)?.appElement;
          return [buildAppSidebarContext({ app_name: appName, ...(element && { element }) })];
        }}
      />
    </PrivateAgentPathProvider>
  );
}
