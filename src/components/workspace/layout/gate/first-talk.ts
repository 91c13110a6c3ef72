import { useNavigate, useRouter } from "@tanstack/react-router";
import { useEffect, useEffectEvent } from "react";
import { snKey } from "#shared/device-serial.ts";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { GUIDE_DRAFT, markGuideEntryIntent } from "#src/stores/guide/entry.ts";
import { isFirstTalkFinished } from "#src/stores/guide/finished.ts";
import { isRecordingActive, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";

/** Devices that this page has asked whether they know their owner. */
const asked = new Set<string>();

/** Nobody is taken away from what they came for or have begun. */
const isAtRest = (location: { pathname: string; searchStr: string }) =>
  /^\/workspace\/chat\/?$/.test(location.pathname) &&
  !location.searchStr &&
  !isRecordingActive(useMeetingRecorder.getState()) &&
  !Object.entries(useDraftStore.getState().draftsByConv).some(([key, draft]) => key !== GUIDE_DRAFT && draft.trim());

/** What a device wants to know of its owner before anything else. Undefined when that is nothing. */
async function dueWith(client: LocalServerClient): Promise<"conversation" | "daily-trace" | undefined> {
  if (!isFirstTalkFinished(client.deviceSn)) {
    const { isFirstTalkDue } = await import("#src/stores/guide/talk.ts");
    if (await isFirstTalkDue(client)) return "conversation";
  }
  // Only the application can keep a memory.
  if (!desktop()?.portableMemory) return undefined;
  const { isDailyTraceDue } = await import("#src/stores/daily-trace/index.ts");
  const account = tokenStorage.getUserSub();
  // An answer that the device has missed reaches it now, before another computer asks again.
  return account && (await isDailyTraceDue(client, account)) ? "daily-trace" : undefined;
}

/** A device that has never talked with its owner begins with that. What an earlier talk still owes comes first. */
export function FirstTalk(): null {
  const client = useConnectionStore((state) => (selectIsConnected(state) ? state.result?.client : undefined));
  const navigate = useNavigate();
  const router = useRouter();
  const arrive = useEffectEvent(async (connected: LocalServerClient) => {
    const { handOver, isHandoverOwed } = await import("#src/stores/guide/handover.ts");
    await handOver();
    const { deviceSn } = connected;
    const isOpen = () => connected === useConnectionStore.getState().result?.client && isAtRest(router.state.location);
    if (asked.has(snKey(deviceSn)) || isHandoverOwed(deviceSn) || !isOpen()) return;
    const due = await dueWith(connected);
    asked.add(snKey(deviceSn));
    if (!due || !isOpen()) return;
    markGuideEntryIntent(deviceSn, due === "conversation" ? "talk" : due);
    await navigate({ to: `/onboarding/${due}`, search: { sn: deviceSn }, replace: true });
  });
  useEffect(() => {
    // Older devices have no such talk, and one that doesn't answer is asked at the next start.
    if (client) arrive(client).catch((error: unknown) => console.info("[guide] no first talk:", error));
  }, [client]);
  return null;
}
