import { notify } from "#src/components/ui/notify.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { desktop } from "#src/utils/desktop.ts";

const quoted = (word: string) => (/^[\w./:@+=-]+$/.test(word) ? word : `"${word}"`);

/** How coding agents of this computer get at the days. */
export function ToolServer() {
  const { t } = useTranslation("memory");
  const { value: server } = useLoaded("the memory's server for coding agents", async () =>
    desktop()?.portableMemory?.getToolServer?.(),
  );
  if (!server) return null;
  const line = [server.command, ...server.args].map(quoted).join(" ");
  const copy = async () => {
    if (await copyTextToClipboard(line)) notify.success(t("tools.copied"));
    else notify.error(t("tools.notCopied"));
  };
  return (
    <InfoPanel>
      <ProfileSettingRow
        label={t("tools.title")}
        description={t("tools.text")}
        status={
          <code dir="ltr" className="block w-0 min-w-full truncate font-mono text-caption select-text" title={line}>
            {line}
          </code>
        }
        control={<GhostButton onClick={() => void copy()}>{t("tools.copy")}</GhostButton>}
      />
    </InfoPanel>
  );
}
