import { canonicalSn } from "#shared/device-serial.ts";
import { useConnectionStore } from "../connection/index.ts";
import { useRelayStore } from "../relay/index.ts";
import { chatFlows } from "./flows.ts";

const deviceNow = () => {
  const { result, targetSn } = useConnectionStore.getState();
  return canonicalSn(result?.deviceSn ?? targetSn);
};
/** The cloud has said so; a device that is only away is still the account's. */
const hasNoDevice = () => {
  const { devicesResolved, devices } = useRelayStore.getState();
  return devicesResolved && devices.length === 0;
};

/**
 * Another device has other chats, though its agents may go by the same ids, and without any device there are none. Runs
 * once in every page.
 */
export function followDevice(): () => void {
  let deviceSn = deviceNow();
  const look = () => {
    const next = deviceNow();
    if (next === deviceSn || (!next && !hasNoDevice())) return;
    if (deviceSn) chatFlows.scrub();
    deviceSn = next;
  };
  const offs = [useConnectionStore.subscribe(look), useRelayStore.subscribe(look)];
  return () => offs.forEach((off) => off());
}
