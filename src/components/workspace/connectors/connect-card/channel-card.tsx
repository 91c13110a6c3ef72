import { useEffect, useEffectEvent, useState } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { connectionTargets } from "#src/components/workspace/chat/attachments/connection-targets.ts";
import { useAttachmentDismiss } from "#src/components/workspace/chat/attachments/dismissal.ts";
import { attachmentActionSpec } from "#src/components/workspace/chat/attachments/payload.ts";
import type { AttachmentRendererProps } from "#src/components/workspace/chat/attachments/renderer.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { trackChatJourneyEvent } from "#src/services/tracking/index.ts";
import { agentIdForConversation } from "#src/stores/chat/turns.ts";
import { useAgentMessengers } from "#src/components/workspace/im-channel/chat/use-agent-messengers.ts";
import { useOpenedFromChat } from "#src/stores/im-channel/opened-from-chat.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { serviceLabel } from "#src/utils/connectors/known-services.ts";
import { desktop } from "#src/utils/desktop.ts";
import { ConnectCardFrame } from "./frame.tsx";
import { ConnectCardRow } from "./row.tsx";
import { deriveConnectCardView, initialConnectCard, reduceConnectCardLocal } from "./view.ts";

/** An agent asks to be reached over messengers. They are set up in the settings. */
export function ChannelConnectCard({ attachment, convId }: Pick<AttachmentRendererProps, "attachment" | "convId">) {
  const { t } = useTranslation("connections");
  const { openSettings } = useSettingsNav();
  const { hidden, dismiss } = useAttachmentDismiss(attachment, convId);
  const isConnected = useConnectionStore(selectIsConnected);
  const [local, setLocal] = useState(initialConnectCard);
  const imAgent = agentIdForConversation(convId) ?? undefined;
  const targets = connectionTargets(attachment);
  const card = JSON.stringify([convId, attachment.id]);
  const opened = useOpenedFromChat((state) => state[card]);
  const { connected, begun, pairing, refusals } = useAgentMessengers(imAgent, targets, opened !== undefined);
  const made = opened !== undefined && connected.has(opened) ? opened : undefined;
  const count = useEffectEvent((kind: string) => {
    useOpenedFromChat.setState(({ [card]: _made, ...others }) => others, true);
    trackChatJourneyEvent("tolv_chat_imsuccess", { im_type: kind });
  });
  useEffect(() => {
    if (made !== undefined) count(made);
  }, [made]);
  const view = deriveConnectCardView(local, {
    kind: "channel",
    targets,
    connected,
    unavailable: new Set(refusals.keys()),
    inFlight: opened === undefined ? begun : new Set([...begun, opened]),
    pairing,
    deviceUsable: isConnected,
    dismissed: hidden,
    platform: desktop() ? "desktop" : "web",
  });
  if (view.hidden) return null;
  const close = attachmentActionSpec(attachment, "dismiss");
  const single = view.layout === "horizontal";
  return (
    <ConnectCardFrame
      view={view}
      reason={attachment.fallbackText}
      onExpand={() => setLocal(reduceConnectCardLocal(local, { type: "expand" }))}
      onClose={close.available && !close.disabled ? dismiss : undefined}
    >
      {view.rows.map((row) => {
        const name = serviceLabel(row.target);
        return (
          <ConnectCardRow
            key={row.target}
            row={row}
            name={name}
            title={single ? t("connectNamed", { service: name }) : name}
            purpose={t("card.channelPurpose")}
            refusal={refusals.get(row.target)}
            single={single}
            offered={attachmentActionSpec(attachment, `connect:${row.target}`, `connect.${row.target}`, "connect")}
            onPrimary={() => {
              useOpenedFromChat.setState({ [card]: row.target });
              openSettings("im", { imConnect: row.target, imAgent });
            }}
          />
        );
      })}
    </ConnectCardFrame>
  );
}
