import { create } from "zustand";
import {
  expireRemoteAssistance,
  isActiveRemoteAssistanceStatus,
  type RemoteAssistanceSession,
} from "#src/services/remote-assistance/index.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

type RemoteAssistanceState = {
  /** Open doors only, by the serial number of their device. */
  sessions: Readonly<Record<string, RemoteAssistanceSession>>;
  /** Answers the session that counts now. */
  remember: (deviceSn: string, incoming: RemoteAssistanceSession) => RemoteAssistanceSession;
};

/** The cloud tells the code only once. */
const mergeRefreshedSession = (known: RemoteAssistanceSession | undefined, incoming: RemoteAssistanceSession) =>
  known && known.session_id === incoming.session_id ? { ...known, ...incoming } : incoming;

export const useRemoteAssistanceStore = create<RemoteAssistanceState>((set, get) => ({
  sessions: {},
  remember(deviceSn, incoming) {
    // Sessions end by the cloud's clock. This computer's may be wrong.
    const now = cloudNow();
    const { sessions } = get();
    const session = expireRemoteAssistance(mergeRefreshedSession(sessions[deviceSn], incoming), now);
    const open = Object.entries({ ...sessions, [deviceSn]: session }).filter(([, one]) =>
      isActiveRemoteAssistanceStatus(expireRemoteAssistance(one, now).status),
    );
    set({ sessions: Object.fromEntries(open) });
    return session;
  },
}));
subscribeSessionEpochBoundary(() => useRemoteAssistanceStore.setState({ sessions: {} }));
