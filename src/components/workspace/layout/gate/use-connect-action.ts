import { useNavigate } from "@tanstack/react-router";
import { useCallback, useRef, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import { bindingOf } from "#src/services/devices/index.ts";
import { type ConnectFeedback, useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { connectionSnapshot, isConnectionReady } from "./connection-snapshot.ts";

export type ConnectKind = "retry" | "switch" | "refresh";

type ConnectState = {
  /** What the user waits for: the list, a device's serial number, or any device ("retry"). */
  pending: string | null;
  /** It didn't work; with serial numbers, for another device, and also on the local network. */
  failure: { otherSn?: string; localNetworkSn?: string } | null;
  /** The user has to say which device is meant. */
  choosing: boolean;
  /** The list of devices was just loaded anew. */
  refreshed: boolean;
};

const refreshList = async (): Promise<Partial<ConnectState>> => {
  const { authoritative } = await useRelayStore.getState().refreshDevices({ force: true });
  return authoritative ? { refreshed: true } : { failure: {} };
};

/** Tries to get to one device, and says what the user should see afterwards. */
async function connectTo(
  deviceSn: string,
  kind: "retry" | "switch",
  { isUsable, openChat }: { isUsable: () => boolean; openChat: () => Promise<void> },
): Promise<Partial<ConnectState>> {
  let [failedLocally, rejected] = [false, false];
  const feedback: ConnectFeedback = {
    onLocalNetworkFailure: () => {
      failedLocally = true;
    },
    onBindingRejected: () => {
      rejected = true;
      if (isUsable()) notify.error(t("device:connection.bindingRejected"));
    },
  };
  const { connectToDevice, switchToDevice } = useRelayStore.getState();
  const { targetSn, result, reconnect } = useConnectionStore.getState();
  if (kind === "switch") {
    const binding = bindingOf(useRelayStore.getState().devices, deviceSn);
    if (!binding) return { failure: {} };
    const { onBindingRejected } = feedback;
    // What is open belongs to the other device. If there is no way to this one, it stays.
    await switchToDevice(deviceSn, { binding, onBindingRejected, onWayFound: openChat });
  } else if (snMatches(targetSn, deviceSn) || snMatches(result?.deviceSn, deviceSn)) {
    await reconnect(feedback);
  } else {
    const binding = bindingOf(useRelayStore.getState().devices, deviceSn);
    if (!binding) return { choosing: true };
    await connectToDevice(deviceSn, { binding, ...feedback });
  }
  const now = connectionSnapshot();
  if (rejected || (isConnectionReady(now) && snMatches(now.result?.deviceSn, deviceSn))) return { failure: null };
  if (kind === "switch") return { failure: { otherSn: deviceSn } };
  return { failure: failedLocally ? { localNetworkSn: deviceSn } : {} };
}

/** What the user can do about a device that is away: one thing at a time, and only for the session that asked. */
export function useConnectAction(presentedSn: string | null) {
  const navigate = useNavigate();
  const [account] = useState(() => standingNow());
  const [state, setState] = useState<ConnectState>({ pending: null, failure: null, choosing: false, refreshed: false });
  const owner = useRef<object>(null);
  const isThere = useIsThere();

  const connect = async (kind: ConnectKind = "retry", selectedSn?: string): Promise<void> => {
    if (!isThere() || owner.current || account.isOver()) return;
    const { targetSn } = useConnectionStore.getState();
    if (desktop() && targetSn && !snMatches(targetSn, presentedSn)) return;
    const own = {};
    owner.current = own;
    const isUsable = () => isThere() && owner.current === own && !account.isOver();
    const change = (next: Partial<ConnectState>) => isUsable() && setState((before) => ({ ...before, ...next }));

    const deviceSn = selectedSn ?? presentedSn;
    change({ pending: kind === "refresh" ? "refresh" : (deviceSn ?? "retry"), failure: null, refreshed: false });
    const openChat = () => navigate({ to: "/workspace/chat", search: {}, replace: true });
    try {
      if (kind === "refresh") change(await refreshList());
      else if (deviceSn) change(await connectTo(deviceSn, kind, { isUsable, openChat }));
      else change({ choosing: true });
    } catch (error) {
      console.warn("[workspace] connecting failed:", error);
      change({ failure: {} });
    }
    const isReady = isConnectionReady(connectionSnapshot());
    if (!isUsable()) return;
    change({ pending: null, ...(isReady && { failure: null, choosing: false }) });
    owner.current = null;
  };
  const isRunning = useCallback(() => owner.current !== null, []);
  return { ...state, connect, isRunning };
}
