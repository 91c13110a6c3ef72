import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { ChatCard } from "#src/components/workspace/chat-content/card/chat-card.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import type { ConnectCardView } from "./view.ts";

type ConnectCardFrameProps = {
  view: ConnectCardView;
  /** What the agent says about it. */
  reason: string | undefined;
  onExpand: () => void;
  /** Always there: whoever doesn't want to wait any longer needn't. */
  onClose: (() => void) | undefined;
  children: ReactNode;
};

/** The card around the services or messengers that an agent asks for. */
export function ConnectCardFrame({ view, reason, onExpand, onClose, children }: ConnectCardFrameProps) {
  const { t } = useTranslation(["connections", "common"]);
  const deviceName = deviceNameOf(useConnectionStore(({ targetSn }) => targetSn));
  const { footer, more, blocked, summary } = view;
  return (
    <ChatCard
      testId="connect-card"
      bodyClassName="p-0"
      {...(!summary && onClose && { dismissAction: { label: t("common:close"), onClick: onClose } })}
    >
      {reason && !summary && <p className="px-[15px] pt-3 text-secondary">{reason}</p>}
      <ul className="divide-y divide-line">{children}</ul>
      {more !== undefined && (
        <Button variant="link" size="auto" className="px-[15px] pb-3 text-footnote" onClick={onExpand}>
          {t("card.all", { count: more })}
        </Button>
      )}
      {blocked && (
        <p role="status" className="px-[15px] pb-3 text-footnote text-secondary">
          {t("card.deviceAway", { device: deviceName })}
        </p>
      )}
      {footer && onClose && (
        <div className="flex border-t border-line px-2 py-1.5">
          <Button variant="ghost" size="sm" disabled={footer.disabled} onClick={onClose}>
            {t(`card.${footer.label}`)}
          </Button>
        </div>
      )}
    </ChatCard>
  );
}
