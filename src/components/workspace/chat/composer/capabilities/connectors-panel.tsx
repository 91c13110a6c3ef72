import type { KeyboardEvent, Ref } from "react";
import { useWordsInTheWay } from "#src/components/profile/connectors/in-the-way.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { ChatConnectorAccountRow } from "#src/services/connectors/policies/chat-rows.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { requestOpenChatConnectorsDrawer } from "#src/stores/chat/connectors/drawer.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { CapabilityPanel, CapabilityRow } from "./capability-menu.tsx";
import { selectConnectorQuickEntryItems } from "./connector-quick-entry.ts";
import { PanelState } from "./panel-state.tsx";
import type { Capabilities } from "./use-capabilities.ts";

type ConnectorsPanelProps = {
  panelRef: Ref<HTMLElement>;
  capabilities: Capabilities;
  onKeyDown: (event: KeyboardEvent) => void;
  onDone: () => void;
};

/** The connectors that most people look for. All of them stand on a sheet beside the chat. */
export function ConnectorsPanel({ panelRef, capabilities, onKeyDown, onDone }: ConnectorsPanelProps) {
  const { t } = useTranslation("chat");
  const { rows, inTheWay, hasData, hasFailed, retry, isOn, isCertain, toggle } = capabilities.connectors;
  const words = useWordsInTheWay();
  const items = hasData ? selectConnectorQuickEntryItems(rows, getRegion()) : undefined;
  const change = (row: ChatConnectorAccountRow) =>
    toggle(row, !isOn(row)).catch((cause: unknown) =>
      notify.error(changeFailureText(cause, t("capabilities.connectors.notChanged")), { id: "chat-connectors", cause }),
    );
  return (
    <CapabilityPanel panelRef={panelRef} title={t("capabilities.connectors.title")} onKeyDown={onKeyDown}>
      <PanelState value={items} hasFailed={hasFailed} retry={retry} empty={t("capabilities.connectors.empty")} />
      {items?.map((row) => {
        const lack = inTheWay.get(row.id);
        const note = lack && words(lack, row);
        return (
          <CapabilityRow
            key={row.id}
            name={row.name}
            note={note}
            checked={isOn(row)}
            disabled={note !== undefined || !isCertain(row)}
            onClick={() => void change(row)}
          >
            {!note && <SwitchSign on={isOn(row)} />}
          </CapabilityRow>
        );
      })}
      {items && (
        <button
          type="button"
          role="menuitem"
          className="mt-1 flex min-h-9 w-full cursor-pointer items-center rounded-control px-2.5 text-left text-small text-secondary hover:bg-fill"
          onClick={() => {
            onDone();
            requestOpenChatConnectorsDrawer();
          }}
        >
          {t("capabilities.connectors.all")}
        </button>
      )}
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
