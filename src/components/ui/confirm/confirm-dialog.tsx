import { X } from "lucide-react";
import { useTranslation } from "#src/i18n/index.ts";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogStatus,
  AlertDialogTitle,
} from "../alert-dialog.tsx";
import { Button } from "../button.tsx";
import type { Question } from "./confirm-queue.ts";

export type ConfirmDialogProps = { open: boolean; question: Question; onAnswer: (yes: boolean) => void };

export function ConfirmDialog({ open, question: { options }, onAnswer }: ConfirmDialogProps) {
  const { t } = useTranslation();
  return (
    <AlertDialog open={open} onOpenChange={(next) => !next && onAnswer(false)}>
      <AlertDialogContent
        appearance="standard"
        className={options.reduceMotion ? "animate-none" : undefined}
        {...(!options.description && { "aria-describedby": undefined })}
      >
        <AlertDialogHeader className={options.showClose ? "pr-8" : undefined}>
          {/* Where the answer is red, it warns by itself. */}
          {options.status && options.tone !== "destructive" && <AlertDialogStatus status={options.status} />}
          <AlertDialogTitle>{options.title}</AlertDialogTitle>
          {options.description && (
            <AlertDialogDescription asChild>
              <div>{options.description}</div>
            </AlertDialogDescription>
          )}
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{options.cancelLabel ?? t("cancel")}</AlertDialogCancel>
          <AlertDialogAction
            tone={options.tone === "destructive" ? "danger" : "default"}
            onClick={() => onAnswer(true)}
          >
            {options.confirmLabel ?? t("confirm")}
          </AlertDialogAction>
        </AlertDialogFooter>
        {options.showClose && (
          <Button
            variant="ghost"
            size="toolbar-icon"
            className="absolute top-5 right-4"
            aria-label={t("close")}
            onClick={() => onAnswer(false)}
          >
            <X />
          </Button>
        )}
      </AlertDialogContent>
    </AlertDialog>
  );
}
