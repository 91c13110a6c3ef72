import { type SubmitEvent, useState } from "react";
import type { AgentId } from "#shared/agent-context.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { setDataDir } from "#src/stores/agent-context/footprints.ts";
import { host, useAgentContextImportStore } from "#src/stores/agent-context/state.ts";
import { AGENT_NAMES } from "#src/utils/agent-context/agent-names.ts";

const KNOWN = [
  "INVALID_PATH",
  "NOT_A_DIRECTORY",
  "TOO_BROAD",
  "WRONG_AGENT",
  "NOT_AGENT_DATA",
  "NOT_FOUND",
  "NO_PERMISSION",
] as const;

type Props = { agent: AgentId; open: boolean; onClose: () => void };

/** Another folder for an agent that keeps its data somewhere else. A wrong one is told, and the old one stays. */
export function DataFolderDialog({ agent, open, onClose }: Props) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const known = useAgentContextImportStore(({ syncSettings }) => syncSettings?.homes[agent] ?? "");
  const [typed, setTyped] = useState<string>();
  const [wrong, setWrong] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const close = () => {
    setTyped(undefined);
    setWrong(undefined);
    onClose();
  };
  const save = async (event: SubmitEvent) => {
    event.preventDefault();
    setBusy(true);
    const refused = await setDataDir(agent, typed ?? known).catch(() => ({ code: "generic" }));
    setBusy(false);
    if (!refused) return close();
    const { code } = refused;
    setWrong(t(`contextImport.footprints.folder.wrong.${KNOWN.find((one) => one === code) ?? "generic"}`));
  };
  const browse = async () => {
    const title = t("contextImport.footprints.folder.title", { agent: AGENT_NAMES[agent] });
    const chosen = await host()?.browseExcludedProject?.(title);
    if (chosen) setTyped(chosen);
  };
  const id = `data-folder-${agent}`;
  return (
    <Modal
      open={open}
      onClose={close}
      title={t("contextImport.footprints.folder.title", { agent: AGENT_NAMES[agent] })}
      footer={
        <>
          <Button variant="outline" onClick={close}>
            {common("cancel")}
          </Button>
          <Button type="submit" form={id} busy={isBusy}>
            {t("contextImport.footprints.folder.save")}
          </Button>
        </>
      }
    >
      <form id={id} onSubmit={(event) => void save(event)}>
        <Field label={t("contextImport.footprints.folder.field")} error={wrong}>
          {(control) => (
            <div className="flex items-center gap-2">
              <Input
                {...control}
                value={typed ?? known}
                spellCheck={false}
                onChange={(event) => setTyped(event.target.value)}
              />
              <Button variant="outline" onClick={() => void browse()}>
                {t("contextImport.footprints.folder.browse")}
              </Button>
            </div>
          )}
        </Field>
      </form>
    </Modal>
  );
}
