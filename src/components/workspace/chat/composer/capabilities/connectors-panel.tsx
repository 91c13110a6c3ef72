import type { KeyboardEvent, Ref } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { connectorStatus } from "#src/services/connectors/index.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { CapabilityPanel, CapabilityRow } from "./capability-menu.tsx";
import { type ConnectorItem, selectConnectorQuickEntryItems } from "./connector-quick-entry.ts";
import { PanelState } from "./panel-state.tsx";
import type { Capabilities } from "./use-capabilities.ts";

type ConnectorsPanelProps = {
  panelRef: Ref<HTMLElement>;
  capabilities: Capabilities;
  focusProviderId: string | undefined;
  onKeyDown: (event: KeyboardEvent) => void;
};

const noteOf = ({ accountActive, row }: ConnectorItem) => {
  if (accountActive) return undefined;
  return row.provider.connections.some((one) => connectorStatus(one) !== "revoked") ? "expired" : "missing";
};

export function ConnectorsPanel({ panelRef, capabilities, focusProviderId, onKeyDown }: ConnectorsPanelProps) {
  const { t } = useTranslation("chat");
  const { connectors, isConnectorOn, switchConnector } = capabilities;
  const items = connectors.value && selectConnectorQuickEntryItems(connectors.value, getRegion(), focusProviderId);
  const change = (id: string, enabled: boolean) =>
    switchConnector(id, enabled).catch((cause: unknown) =>
      notify.error(changeFailureText(cause, t("capabilities.connectors.notChanged")), { id: "chat-connectors", cause }),
    );
  return (
    <CapabilityPanel panelRef={panelRef} title={t("capabilities.connectors.title")} onKeyDown={onKeyDown}>
      <PanelState {...connectors} empty={t("capabilities.connectors.empty")} />
      {items?.map((item) => {
        const { id, name, providerId } = item.row;
        const note = noteOf(item);
        const isOn = !note && isConnectorOn(providerId);
        return (
          <CapabilityRow
            key={id}
            name={name}
            note={note && t(`capabilities.connectors.${note}`)}
            checked={isOn}
            disabled={note !== undefined}
            onClick={() => void change(providerId, !isOn)}
          >
            {!note && <SwitchSign on={isOn} />}
          </CapabilityRow>
        );
      })}
    </CapabilityPanel>
  );
}

/** The row itself is the control. */
const SwitchSign = ({ on }: { on: boolean }) => (
  <span
    aria-hidden
    className={cn("relative h-4.5 w-8 shrink-0 rounded-full transition-colors", on ? "bg-done" : "bg-switch")}
  >
    <span
      className={cn(
        "absolute top-0.5 left-0.5 size-3.5 rounded-full bg-on-brand transition-[translate]",
        on && "translate-x-3.5",
      )}
    />
  </span>
);
