import { canonicalSn } from "#shared/device-serial.ts";
import { useConnectionStore } from "../connection/index.ts";
import { chatFlows } from "./flows.ts";

const deviceNow = () => {
  const { result, targetSn } = useConnectionStore.getState();
  return canonicalSn(result?.deviceSn ?? targetSn);
};

/** Another device has other chats, though its agents may go by the same ids. Runs once in every page. */
export function followDevice(): () => void {
  let deviceSn = deviceNow();
  return useConnectionStore.subscribe(() => {
    const next = deviceNow();
    if (!next || next === deviceSn) return;
    if (deviceSn) chatFlows.scrub();
    deviceSn = next;
  });
}
