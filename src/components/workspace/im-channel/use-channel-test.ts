import { useState } from "react";
import { t } from "#src/i18n/imChannel.ts";
import { describeChannelError } from "#src/services/im-channel/failures.ts";
import { deviceFailureText } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { loadIMChannels } from "#src/stores/im-channel/channels.ts";
import {
  channelHealthVerdict,
  describeChannelHealth,
  feishuReconnectFeedback,
  feishuReconnectRevision,
  type TestVerdict,
} from "#src/utils/im-channel/answers.ts";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import { useStanding } from "./use-standing.ts";

export type TestFeedback = { kind: TestVerdict; message: string };

/** Tests one channel, or connects it again where its line has broken. */
export function useChannelTest(channel: IMChannel) {
  const [isTesting, setTesting] = useState(false);
  const [feedback, setFeedback] = useState<TestFeedback & { isReconnect?: boolean }>();
  const begin = useStanding();
  const revision = feishuReconnectRevision(channel);

  const test = async () => {
    const client = getCurrentLocalServerClient();
    if (!client) return setFeedback({ kind: "failed", message: t("imChannel:error.connectFirst") });
    const { isOver } = begin();
    const tell = (told: NonNullable<typeof feedback>) => !isOver() && setFeedback(told);
    setTesting(true);
    setFeedback(undefined);
    try {
      const answer = await client.testChannel(channel.id, revision);
      const kind = channelHealthVerdict(answer);
      if (kind === "failed") tell({ kind, message: t("imChannel:health.failed") });
      else if (revision !== undefined) tell({ ...feishuReconnectFeedback(answer), isReconnect: true });
      else tell({ kind, message: describeChannelHealth(answer) });
    } catch (error) {
      console.warn("[im-channel] the test failed", channel.id, error instanceof Error ? error.name : "");
      // What was given up on purpose has no text.
      if (deviceFailureText(error))
        tell({ kind: "failed", message: describeChannelError(error, t("imChannel:error.testFailed")) });
    } finally {
      if (!isOver()) setTesting(false);
      // What the test has found out stands in the lists, too.
      loadIMChannels(true).catch(() => {});
    }
  };
  const isBack = feedback?.isReconnect && channel.status === "online";
  return {
    isTesting,
    reconnects: revision !== undefined,
    test,
    feedback: isBack ? ({ kind: "passed", message: t("imChannel:manage.reconnectOnline") } as const) : feedback,
  };
}
