import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { makeConnectionGuard, useConnectionStore } from "../../connection/index.ts";
import { isChatSessionUnavailable } from "../sessions/unavailable.ts";
import { useChatStore } from "../store.ts";
import { admitHistory, captureHistoryEpoch, STRICT_HISTORY } from "./admission.ts";

export type HistoryRequest = {
  client: LocalServerClient;
  /** Whether the answer isn't wanted any more: the device was left, or the conversation is gone. */
  isStale: () => boolean;
  /** Every answer passes here before it is used. */
  admit: (answer: unknown) => Promise<"accepted" | "replaced" | undefined>;
};

/** Undefined without a device. */
export function captureHistoryRequest(agentId: string, convId: string): HistoryRequest | undefined {
  const connection = useConnectionStore.getState().result;
  if (!connection) return undefined;
  const { client, deviceSn } = connection;
  const isOver = makeConnectionGuard(deviceSn);
  const capturedEpoch = captureHistoryEpoch(convId);
  const { connectorAuthorityEpoch: epoch } = useChatStore.getState();
  const isStale = () => {
    const { connectorAuthorityEpoch, historyFailureWindowOverflow } = useChatStore.getState();
    // A part of what there was before would pass for all of it.
    const isLetGo = connectorAuthorityEpoch !== epoch;
    return isOver() || isLetGo || historyFailureWindowOverflow || isChatSessionUnavailable(convId);
  };
  // Asked beside the history, so that the user doesn't wait for it.
  const strict = client.observesReplacementContract(STRICT_HISTORY).catch(() => false);
  return {
    client,
    isStale,
    admit: async (value) => {
      const isStrict = await strict;
      if (isStale()) return undefined;
      return admitHistory({ source: "history-http", value, convId, agentId, isStrict, capturedEpoch });
    },
  };
}
