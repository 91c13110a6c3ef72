import { ClipboardCopy } from "lucide-react";
import { notify } from "#src/components/ui/notify.tsx";
import { GhostButton } from "#src/components/ui/settings/rows.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { desktop } from "#src/utils/desktop.ts";

/** Today as a file, with the words that lead an AI tool to it. */
export function CopyForTools() {
  const { t } = useTranslation("memory");
  const copy = async () => {
    try {
      const exported = await desktop()?.portableMemory?.exportForAi?.();
      if (!exported) throw new Error("nobody is signed in");
      if (!(await copyTextToClipboard(exported.prompt))) throw new Error("the clipboard takes nothing");
      notify.success(t("history.copied"));
    } catch {
      notify.error(t("history.notCopied"));
    }
  };
  return (
    <GhostButton icon={<ClipboardCopy aria-hidden />} onClick={() => void copy()}>
      {t("history.copyForTools")}
    </GhostButton>
  );
}
