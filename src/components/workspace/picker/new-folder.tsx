import { FolderPlus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { endingKey } from "#src/components/ui/ending-key.ts";
import { Input } from "#src/components/ui/input.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t as translate, useTranslation } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { createNamedFolder } from "#src/stores/device-files/file-operations.ts";
import { nameOnDevice } from "#src/utils/device-files/paths.ts";
import { indent } from "./folder-tree-row.tsx";

type Draft = { name: string; busy: boolean; error?: string };

/** A folder that the user is about to make. `onMade` gets its name as the device has it. */
export function useNewFolder(
  client: LocalServerClient,
  placeOf: () => string | Promise<string>,
  onMade: (name: string) => void | Promise<void>,
) {
  const { t } = useTranslation("content");
  const [draft, setDraft] = useState<Draft>();
  const create = async () => {
    const name = nameOnDevice(draft?.name.trim() ?? "");
    if (!name || draft?.busy) return;
    setDraft({ name, busy: true });
    try {
      if (!(await createNamedFolder(client, await placeOf(), name)))
        return setDraft({ name, busy: false, error: translate("error:file.nameTaken") });
    } catch (error) {
      return setDraft({ name, busy: false, error: humanizeFileError(error, t("uploadSheet.newFolderFailed")) });
    }
    setDraft(undefined);
    notify.success(t("files.folderCreated"));
    await onMade(name);
  };
  return {
    begin: () => setDraft({ name: "", busy: false }),
    end: () => setDraft(undefined),
    /** For `NewFolderRow`, as long as there is one. */
    row: draft && {
      ...draft,
      onChange: (name: string) => setDraft({ name, busy: false }),
      onSubmit: () => void create(),
      onCancel: () => setDraft(undefined),
    },
  };
}

type NewFolderRowProps = NonNullable<ReturnType<typeof useNewFolder>["row"]> & { depth: number };

export function NewFolderRow({ depth, name, busy, error, onChange, onSubmit, onCancel }: NewFolderRowProps) {
  const { t } = useTranslation("content");
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    field.current?.focus({ preventScroll: true });
    field.current?.scrollIntoView({ block: "nearest" });
  }, []);
  return (
    <div className="py-1 pr-1" style={indent(depth)}>
      <div className="flex items-center gap-2 pl-6">
        <FolderPlus size={16} strokeWidth={1.75} className="shrink-0 text-rest" aria-hidden />
        <Input
          ref={field}
          compact
          aria-label={t("uploadSheet.folderName")}
          aria-invalid={error !== undefined || undefined}
          placeholder={t("uploadSheet.folderName")}
          value={name}
          onChange={(event) => onChange(event.target.value)}
          onKeyDown={(event) => {
            const ending = endingKey(event);
            if (ending === "keep") onSubmit();
            if (ending === "drop") onCancel();
          }}
        />
        <Button size="sm" variant="outline" busy={busy} disabled={name.trim() === ""} onClick={onSubmit}>
          {t("uploadSheet.createFolder")}
        </Button>
      </div>
      {error !== undefined && (
        <p role="alert" className="pt-1 pl-12 text-footnote text-error">
          {error}
        </p>
      )}
    </div>
  );
}
