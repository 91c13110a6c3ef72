import { useState } from "react";
import { t } from "#src/i18n/imChannel.ts";
import { describeChannelError } from "#src/services/im-channel/failures.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { loadIMChannels } from "#src/stores/im-channel/channels.ts";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import { useStanding } from "./use-standing.ts";

/** Lets a channel fall silent, or speak again. The switch shows only what the device has told. */
export function useChannelSwitch(channel: IMChannel) {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();
  const begin = useStanding();
  const change = async (enabled: boolean) => {
    const client = getCurrentLocalServerClient();
    if (!client) return setFailure(t("imChannel:error.connectFirst"));
    const { isOver } = begin();
    setBusy(true);
    setFailure(undefined);
    try {
      await client.toggleChannel(channel.id, enabled);
    } catch (error) {
      console.warn("[im-channel] the switch failed", channel.id, error instanceof Error ? error.name : "");
      const text = t(`imChannel:error.${enabled ? "enableFailed" : "disableFailed"}`);
      // The next reading shows what became of an order without an answer.
      if (!isOver() && !isUnclear(error)) setFailure(describeChannelError(error, text));
    }
    if (!isOver()) await loadIMChannels(true).catch(() => {});
    if (!isOver()) setBusy(false);
  };
  return { isBusy, failure, change };
}
