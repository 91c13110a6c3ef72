import { useNavigate, useRouter } from "@tanstack/react-router";
import { useEffect, useRef, useState } from "react";
import { reviewCloudConsent } from "#src/components/privacy/review-consent.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { handOver, oweHandover } from "#src/stores/guide/handover.ts";
import type { GuideReply } from "#src/stores/guide/reply.ts";
import { GuideTalk } from "#src/stores/guide/talk.ts";
import { pause } from "#src/utils/pause.ts";

/** How long the way into the workspace waits for the chat that begins there. */
const CHAT_PATIENCE = 2000;

/** The assistant thinks with models of the cloud, and the user doesn't want that. */
class DeclinedError extends Error {}
async function askForConsent(): Promise<void> {
  if (!(await reviewCloudConsent(undefined))) throw new DeclinedError();
}

const accountName = () => {
  const { nickname, name } = useAuthStore.getState().userInfo ?? {};
  return nickname?.trim() || name;
};

/** The first talk with one device: what is on screen, and what the user can do about it. */
export function useGuide(deviceSn: string) {
  const navigate = useNavigate();
  const router = useRouter();
  const talk = useRef<GuideTalk>(null);
  const [reply, setReply] = useState<GuideReply>();
  const [isBusy, setBusy] = useState(true);
  const [failure, setFailure] = useState<"declined" | "failed">();

  /** Shows what comes next, unless the page has gone or begun anew meanwhile. */
  const follow = async (current: GuideTalk, next: Promise<GuideReply>): Promise<GuideReply | undefined> => {
    setBusy(true);
    setFailure(undefined);
    const shown = await next.catch((error: unknown) => {
      console.warn("[guide] the talk doesn't go on:", error);
      return error instanceof DeclinedError ? "declined" : "failed";
    });
    if (talk.current !== current) return undefined;
    setBusy(false);
    if (typeof shown === "string") {
      setFailure(shown);
      return undefined;
    }
    setReply(shown);
    return shown;
  };
  const open = () => {
    const begun = new GuideTalk(deviceSn, accountName());
    talk.current = begun;
    return follow(
      begun,
      askForConsent().then(() => begun.open()),
    );
  };
  const latestOpen = useRef(open);
  useEffect(() => {
    void latestOpen.current();
    return () => {
      talk.current = null;
    };
  }, []);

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
    const { current } = talk;
    if (!current) return;
    setBusy(true);
    const outcome = await current.complete().catch(() => "unknown" as const);
    if (talk.current !== current) return;
    if (outcome === "open") {
      await follow(current, current.open());
      return;
    }
    oweHandover(deviceSn, current.id, outcome === "completed");
    const chat = handOver();
    const ready = await Promise.race([chat, pause(CHAT_PATIENCE)]);
    await leave(ready ?? undefined);
    if (ready) return;
    const late = await chat;
    // Who has gone on to something else finds it among the chats.
    if (late && router.state.location.pathname === "/workspace/chat") await leave(late);
  };

  return {
    reply,
    isBusy,
    failure,
    /** True when the device has taken the answer. */
    answer: async (text: string) => {
      const asked = reply?.step;
      // The device may have heard the answer before the connection broke off.
      if (talk.current?.isOver) {
        const shown = await open();
        if (shown?.step !== asked) return shown !== undefined;
      }
      const { current } = talk;
      return current !== null && (await follow(current, current.answer(text))) !== undefined;
    },
    retry: () => void open(),
    finish: () => void finish(),
    skip: () => {
      oweHandover(deviceSn, undefined);
      void handOver();
      void leave();
    },
  };
}
