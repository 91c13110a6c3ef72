import { TriangleAlert } from "lucide-react";
import { useRef, useState } from "react";
import { FileType, type SameNamePolicy } from "#shared/device-files.ts";
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogHeader,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { useFileConflictChooserStore } from "#src/stores/device-files/name-conflicts.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";

const WAYS = [
  { policy: "keep_both", label: "filesSettings.sameNameKeepBoth", note: "contextImport.conflict.keepBothNote" },
  { policy: "overwrite", label: "filesSettings.sameNameOverwrite", note: "contextImport.conflict.overwriteWarning" },
  { policy: "skip", label: "filesSettings.sameNameSkip", note: "contextImport.conflict.skipNote" },
] as const;

/** What becomes of files whose names are taken. One answer holds for all that are listed. */
export function FileConflictDialog() {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const request = useFileConflictChooserStore(({ requests: [first] }) => first);
  // What was asked last stays on its way out.
  const [shown, setShown] = useState(request);
  if (request && request !== shown) setShown(request);
  const first = useRef<HTMLButtonElement>(null);
  const { names = [], folders } = shown ?? {};
  const answer = (policy: SameNamePolicy | null) => {
    if (request) useFileConflictChooserStore.getState().settle(request.id, policy);
  };
  return (
    <AlertDialog open={request !== undefined} onOpenChange={(next) => !next && answer(null)}>
      <AlertDialogContent
        key={shown?.id}
        appearance="standard"
        className="max-w-110 gap-4"
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          first.current?.focus();
        }}
      >
        <AlertDialogHeader>
          <AlertDialogTitle>{t("contextImport.conflict.title", { count: names.length })}</AlertDialogTitle>
          <AlertDialogDescription>{t("contextImport.conflict.desc")}</AlertDialogDescription>
        </AlertDialogHeader>
        <ul className="max-h-57 min-h-0 divide-y divide-line overflow-y-auto">
          {names.map((name) => (
            <li key={name} className="flex min-h-9 items-center gap-2.5 py-2 text-small">
              <FileTypeIcon name={name} {...(folders?.has(name) && { fileType: FileType.Dir })} />
              <span dir="auto" className="min-w-0 wrap-anywhere">
                {name}
              </span>
            </li>
          ))}
        </ul>
        <div className="grid grid-cols-[auto_minmax(0,1fr)] items-center gap-x-4 gap-y-2">
          {WAYS.map(({ policy, label, note }, at) => (
            <Way
              key={policy}
              note={t(policy === "overwrite" && folders?.size ? "contextImport.conflict.mergeWarning" : note)}
              isWarning={policy === "overwrite"}
            >
              <Button
                ref={at === 0 ? first : undefined}
                variant={at === 0 ? "default" : "outline"}
                className="min-w-28"
                onClick={() => answer(policy)}
              >
                {t(label)}
              </Button>
            </Way>
          ))}
          <Way note={t("contextImport.conflict.cancelNote")}>
            <Button variant="ghost" onClick={() => answer(null)}>
              {common("cancel")}
            </Button>
          </Way>
        </div>
      </AlertDialogContent>
    </AlertDialog>
  );
}

type WayProps = { note: string; isWarning?: boolean; children: React.ReactNode };

const Way = ({ note, isWarning = false, children }: WayProps) => (
  <>
    {children}
    <span className={cn("flex items-center gap-1.5 text-footnote", isWarning ? "text-warning" : "text-secondary")}>
      {isWarning && <TriangleAlert size={14} strokeWidth={1.75} className="shrink-0" aria-hidden />}
      {note}
    </span>
  </>
);
