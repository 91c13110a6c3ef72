import { t, uiLocale } from "#src/i18n/apps.ts";
import { buildAppSidebarContext } from "#src/utils/chat/context.ts";
import { useChatStore } from "../chat/store.ts";
import { useWorkspaceStore } from "../workspace/index.ts";
import type { GuideAction } from "#src/services/apps/beside/guide.ts";

const PATIENCE_MS = 30_000;

export function appGuideMessageText(action: GuideAction): string {
  if (action.kind !== "connected") return t(`apps:guide.${action.kind}`);
  const names = new Intl.ListFormat(uiLocale(), { type: "conjunction" }).format(action.labels);
  return t("apps:guide.connected", { count: action.labels.length, names });
}

export type AppGuideDelivery = "accepted" | "failed" | "pending";

/** Only the device's word counts: the message stands in the list also when it never left. */
export function appGuideDelivery(convId: string, userMsgId: string, clientMsgId: string): AppGuideDelivery {
  const message = useChatStore
    .getState()
    .messagesByConv[convId]?.find(
      ({ id, role, clientMsgId: own }) => role === "user" && (id === userMsgId || own === clientMsgId),
    );
  if (!message || message.userStatus === "failed") return "failed";
  const { userStatus: status } = message;
  const isTaken = status === "sent" || status === "read" || status === "steered" || message.id.startsWith("hist-");
  return isTaken ? "accepted" : "pending";
}

export function waitForAppGuideDelivery(
  convId: string,
  userMsgId: string,
  clientMsgId: string,
): Promise<AppGuideDelivery> {
  const { promise, resolve } = Promise.withResolvers<AppGuideDelivery>();
  const look = () => {
    const now = appGuideDelivery(convId, userMsgId, clientMsgId);
    if (now !== "pending") resolve(now);
  };
  const off = useChatStore.subscribe(look);
  const timer = setTimeout(() => resolve("pending"), PATIENCE_MS);
  look();
  return promise.finally(() => {
    off();
    clearTimeout(timer);
  });
}

type AppGuideMessage = {
  agentId: string;
  sessionId: string;
  appName: string;
  text: string;
  clientMsgId: string;
  sourceIsCurrent: () => boolean;
};

/** Says a line in the user's place. True only when the device has taken it. */
export async function sendAppGuideMessage(input: AppGuideMessage): Promise<boolean> {
  const { agentId, sessionId, appName, text, clientMsgId, sourceIsCurrent } = input;
  const isSettled = await useWorkspaceStore.getState().ensureSessionModelBeforeSend(agentId, sessionId);
  if (!isSettled || !sourceIsCurrent()) return false;
  const sent = await useChatStore.getState().sendMessage(text, agentId, undefined, {
    entryId: "app_sidebar",
    targetConversationId: sessionId,
    preserveActiveConversation: useChatStore.getState().activeConversationId !== sessionId,
    includePendingAttachments: false,
    quotes: null,
    clientMsgId,
    sourceIsCurrent,
    context: [buildAppSidebarContext({ app_name: appName })],
  });
  if (!sent) return false;
  const delivery = await waitForAppGuideDelivery(sent.convId, sent.userMsgId, clientMsgId);
  if (delivery === "accepted") return true;
  console.warn("[app-guide] guide message was not accepted by the device:", delivery, clientMsgId);
  return false;
}
