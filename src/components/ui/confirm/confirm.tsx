import { X } from "lucide-react";
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from "react";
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
import { type ConfirmOptions, ConfirmQueue, type Question } from "./confirm-queue.ts";

export type { ConfirmOptions } from "./confirm-queue.ts";
/** Resolves true only when the user said yes. */
export type Confirm = (options: ConfirmOptions) => Promise<boolean>;

const ConfirmContext = createContext<ConfirmQueue | null>(null);

/** Draws the questions that the pages below it ask. */
export function ConfirmProvider({ children }: { children: ReactNode }) {
  const [queue] = useState(() => new ConfirmQueue());
  const shown = useSyncExternalStore(queue.subscribe, queue.shown);
  return (
    <ConfirmContext value={queue}>
      {children}
      {shown && (
        <ConfirmDialog
          key={shown.question.id}
          open={shown.open}
          question={shown.question}
          onAnswer={(yes) => queue.answer(shown.question, yes)}
        />
      )}
    </ConfirmContext>
  );
}

type ConfirmDialogProps = { open: boolean; question: Question; onAnswer: (yes: boolean) => void };

function ConfirmDialog({ open, question: { options }, onAnswer }: ConfirmDialogProps) {
  const { t } = useTranslation();
  return (
    <AlertDialog open={open} onOpenChange={(next) => !next && onAnswer(false)}>
      <AlertDialogContent
        appearance="standard"
        className={options.reduceMotion ? "animate-none" : undefined}
        {...(!options.description && { "aria-describedby": undefined })}
      >
        <AlertDialogHeader className={options.showClose ? "pr-8" : undefined}>
          {options.status && <AlertDialogStatus status={options.status} />}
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

/** Asks the user, or nothing where no `ConfirmProvider` stands above. */
export function useOptionalConfirm(): Confirm | null {
  const queue = useContext(ConfirmContext);
  const [owner] = useState(() => ({}));
  useEffect(() => () => queue?.cancel(owner), [queue, owner]);
  return useMemo(() => queue && ((options) => queue.ask(owner, options)), [queue, owner]);
}

export function useConfirm(): Confirm {
  const confirm = useOptionalConfirm();
  if (!confirm) throw new Error("useConfirm needs a ConfirmProvider above it");
  return confirm;
}
