import type { IMChannel } from "#src/utils/im-channel/channel.ts";

/** By this key a DingTalk bot is found when its owner wants to write to it for the first time. */
export const AppKey = ({ channel }: { channel: IMChannel | undefined }) =>
  channel?.kind === "dingtalk" && !channel.paired_owner && channel.app_id ? (
    <p className="text-footnote">
      AppKey <bdi className="font-mono text-primary select-all">{channel.app_id}</bdi>
    </p>
  ) : null;
