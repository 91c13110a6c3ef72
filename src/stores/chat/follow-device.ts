import { canonicalSn } from "#shared/device-serial.ts";
import { useConnectionStore } from "../connection/index.ts";
import { captureDraftScope, getDraft, mergeDraftText, useDraftStore } from "./drafts/index.ts";
import { chatFlows } from "./flows.ts";
import { unsentTexts } from "./sessions/deletion.ts";
import { useChatStore } from "./store.ts";

const deviceNow = () => {
  const { result, targetSn } = useConnectionStore.getState();
  return canonicalSn(result?.deviceSn ?? targetSn);
};

/** Another device has other chats. Runs once in every page. */
export function followDevice(): () => void {
  let deviceSn = deviceNow();
  return useConnectionStore.subscribe(() => {
    const next = deviceNow();
    if (!next || next === deviceSn) return;
    if (deviceSn) leaveChatsOf(deviceSn);
    deviceSn = next;
  });
}

/** What is still to be sent waits in its composer until the user comes back to the device. */
function leaveChatsOf(deviceSn: string): void {
  const scope = { ...captureDraftScope(), deviceSn };
  for (const convId of Object.keys(useChatStore.getState().messagesByConv)) {
    const left = unsentTexts(convId).join("\n");
    if (left) useDraftStore.getState().setDraft(convId, mergeDraftText(left, getDraft(convId, scope)), scope);
  }
  chatFlows.scrub();
}
