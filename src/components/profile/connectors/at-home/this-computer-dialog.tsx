import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { enablePCNode, useBrowserHostStore } from "#src/stores/pc-node/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useSettingsNav } from "../../settings/use-settings-nav.ts";
import { giveToOrigin, type Place } from "./origin.ts";
import { ThingDialog } from "./thing-dialog.tsx";
import { PermissionRow } from "./thing-fields.tsx";
import type { Here } from "./kinds/kind.ts";
import { stepTrouble, useStep } from "./use-step.ts";

/** What a device calls the computer that speaks to it, until it has given it a name. */
const UNNAMED = "pc_browser_current";

/** This computer as a thing at home. In a browser there is none. */
export function useThisComputer(): Here {
  const { connected, nodeId = UNNAMED } = useBrowserHostStore();
  const isThere = useConnectionStore(selectIsConnected);
  return desktop()?.pcFileHost ? { nodeId, isConnected: connected && isThere } : undefined;
}

type Props = Place & { onClose: () => void };

/** Whether agents reach this computer, and the way to open it to the chat that asked for it. */
export function ThisComputerDialog({ onClose, ...place }: Props) {
  const { t } = useTranslation("connections");
  const { gotoSection } = useSettingsNav();
  const { busy, failure, run } = useStep<"turn" | "give">();
  const [isGiven, setGiven] = useState(false);
  const isEnabled = useBrowserHostStore(({ pcFileStatus }) => pcFileStatus?.host_enabled === true);
  const here = useThisComputer();
  const { origin, agent } = place;
  const isAsked = origin !== undefined && origin.agentId === agent?.id;
  const give = () =>
    void run("give", async (isCurrent) => {
      const isDone = here && (await giveToOrigin(place, { kind: "pc_node", id: here.nodeId }, isCurrent));
      if (isDone && isCurrent()) setGiven(true);
    });
  return (
    <ThingDialog
      title={t("atHome.thisComputer.name")}
      isBusy={busy !== undefined}
      trouble={failure && stepTrouble(failure)}
      done={isGiven && !failure ? t("atHome.given", { agent: agent?.name }) : undefined}
      submit={
        isAsked && here?.isConnected && !isGiven
          ? { label: t("atHome.thisComputer.give"), isBusy: busy === "give", onSubmit: give }
          : undefined
      }
      onClose={onClose}
    >
      <PermissionRow
        title={t("atHome.thisComputer.mayReach")}
        description={t(here?.isConnected ? "atHome.thisComputer.on" : "atHome.thisComputer.off")}
        checked={isEnabled}
        disabled={busy !== undefined}
        loading={busy === "turn"}
        onChange={(enabled) => void run("turn", () => enablePCNode(enabled))}
      />
      <Button variant="outline" className="justify-self-start" onClick={() => gotoSection("this-computer")}>
        {t("atHome.thisComputer.rights")}
        <ChevronRight aria-hidden />
      </Button>
    </ThingDialog>
  );
}
