import { useEffect, useEffectEvent, useRef, useState } from "react";
import {
  type AppGuide,
  appGuideClientMsgId,
  decideAppGuideAction,
  fetchAppGuide,
  handledAppGuideRecord,
  nextAppGuideRecord,
  saveAppGuideRecord,
} from "#src/services/apps/beside/guide.ts";
import {
  appGuideFallbackAttachments,
  findAppGuideIntroTurn,
  planAppGuideFallbackCards,
  withAppGuideFallbackCards,
} from "#src/stores/app-guide/cards.ts";
import { appGuideMessageText, sendAppGuideMessage } from "#src/stores/app-guide/message.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { captureChatSendSource } from "#src/stores/chat/send/source.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { markAppGuidePrompted, wasAppGuidePrompted } from "#src/stores/app-guide/prompts.ts";
import { useAnswer } from "../details/use-answer.ts";
import type { AppSession } from "./use-app-session.ts";

/** A line that doesn't arrive is tried once more, and then at the next visit. */
const MOST_TRIES = 2;

type AppGuideInput = {
  client: LocalServerClient | undefined;
  app: DeviceApp | undefined;
  /** The user looks at the running app. */
  isActive: boolean;
  isOpen: boolean;
  session: AppSession;
  /** Something may have changed in what the app lacks. */
  stamp: number;
  onOpen: () => void;
};

/** An app from the store introduces itself once, and says when something is missing. Other apps never speak first. */
export function useAppGuide({ client, app, isActive, isOpen, session, stamp, onOpen }: AppGuideInput): void {
  const [looks, setLooks] = useState(0);
  const tries = useRef(new Map<string, number>());
  const isSpeaking = useRef(false);
  const isWanted = isActive && client !== undefined && app !== undefined;
  const instance = app && `${app.name} ${app.created_at}`;
  const sessionId = session.status === "ready" ? session.sessionId : undefined;

  /** Other apps are asked about once, for they never speak first. */
  const [speaking, setSpeaking] = useState<string>();
  const moment = speaking === instance ? `${isOpen} ${stamp} ${looks}` : "";
  const { value } = useAnswer(
    isWanted ? `${client.deviceSn} ${instance} ${moment}` : undefined,
    async () => (await fetchAppGuide(client!, app!.name)) ?? null,
  );
  const guide = value?.app.origin === "store" ? value : undefined;
  if (guide && speaking !== instance) setSpeaking(instance);
  const lookAgain = () => setLooks((before) => before + 1);
  useEffect(() => (isWanted ? onFocus(() => setLooks((before) => before + 1)) : undefined), [isWanted]);

  /** Answers whether anything was said or written. */
  const speak = async (now: AppGuide, isShown: boolean): Promise<boolean> => {
    const action = decideAppGuideAction(now, isShown);
    if (!client || !app || !action || isSpeaking.current) return false;
    const clientMsgId = appGuideClientMsgId(now.app.instance, action);
    if (!isShown) {
      // Who has closed it once for this isn't disturbed again.
      if (action.kind === "connected" || wasAppGuidePrompted(clientMsgId)) return false;
      markAppGuidePrompted(clientMsgId);
      onOpen();
      return false;
    }
    const tried = tries.current.get(clientMsgId) ?? 0;
    if (session.status !== "ready" || tried >= MOST_TRIES) return false;
    tries.current.set(clientMsgId, tried + 1);
    isSpeaking.current = true;
    markAppGuidePrompted(clientMsgId);
    const isTaken = await sendAppGuideMessage({
      agentId: session.agent.id,
      sessionId: session.sessionId,
      appName: app.name,
      text: appGuideMessageText(action),
      clientMsgId,
      sourceIsCurrent: captureChatSendSource(session.sessionId),
    }).catch(() => false);
    // A record that doesn't arrive is written by the next try, whose line the device knows already.
    const next = isTaken ? nextAppGuideRecord(now, action) : handledAppGuideRecord(now, action);
    if (next) await saveAppGuideRecord(client, now, next);
    isSpeaking.current = false;
    return true;
  };
  const onGuide = useEffectEvent((now: AppGuide, isShown: boolean, _session: string | undefined) =>
    speak(now, isShown).then((isChanged) => isChanged && lookAgain()),
  );
  useEffect(() => {
    if (guide) void onGuide(guide, isOpen, sessionId);
  }, [guide, isOpen, sessionId]);

  const messages = useChatStore(({ messagesByConv }) => messagesByConv[sessionId ?? ""]);
  useEffect(() => {
    if (!guide || !messages || sessionId === undefined) return;
    const turn = findAppGuideIntroTurn(messages, guide.app.instance);
    if (!turn?.complete) return;
    const stateOf = (kind: string) =>
      guide.connectors.find(({ request }) => request?.kind === "channel" && request.targets[0] === kind)?.state;
    const plan = planAppGuideFallbackCards(
      guide.connectors,
      turn,
      (kind) => (stateOf(kind) === "unavailable" ? "unknown" : "unbound"),
      () => undefined,
    );
    const next = withAppGuideFallbackCards(
      messages,
      turn.replyId,
      appGuideFallbackAttachments(plan, guide.app.instance),
    );
    if (next !== messages)
      useChatStore.setState(({ messagesByConv }) => ({ messagesByConv: { ...messagesByConv, [sessionId]: next } }));
  }, [guide, messages, sessionId]);
}
