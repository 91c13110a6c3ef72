import { Download } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { KindInputs } from "./kinds/kind-inputs.ts";
import { useDownload } from "./use-download.ts";

export function DownloadButton({ client, path, filename }: Pick<KindInputs, "client" | "path" | "filename">) {
  const { t } = useTranslation();
  const { isSaving, save } = useDownload(client, path, filename);
  return (
    <Button variant="ghost" size="toolbar-icon" aria-label={t("download.label")} busy={isSaving} onClick={save}>
      <Download className="size-4" strokeWidth={1.75} aria-hidden />
    </Button>
  );
}
