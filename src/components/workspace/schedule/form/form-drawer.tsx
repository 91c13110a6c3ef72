import { X } from "lucide-react";
import { type FormEvent, type ReactNode, useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Drawer, DrawerContent, DrawerDescription, DrawerTitle } from "#src/components/ui/drawer.tsx";
import { useWordsAtStake } from "#src/hooks/use-words-at-stake.ts";
import { useTranslation } from "#src/i18n/schedule.ts";

type FormDrawerProps = {
  open: boolean;
  title: string;
  /** Something was typed that closing would lose. */
  isDirty: boolean;
  busy: boolean;
  error: string;
  submitLabel: string;
  /** Presses that come before it has settled do nothing. */
  onSubmit: () => unknown;
  onClose: () => void;
  children: ReactNode;
};

/** A form about a task, over the page from its right edge. */
export function FormDrawer(props: FormDrawerProps) {
  const { open, title, isDirty, busy, error, submitLabel, onSubmit, onClose, children } = props;
  const { t } = useTranslation(["schedule", "common"]);
  const confirm = useConfirm();
  useWordsAtStake(() => open && isDirty);
  const close = async () => {
    if (busy) return;
    const mayGo =
      !isDirty ||
      (await confirm({
        appearance: "standard",
        title: t("schedule:form.discard.title"),
        description: t("schedule:form.discard.description"),
        confirmLabel: t("schedule:form.discard.confirm"),
        cancelLabel: t("schedule:form.discard.keep"),
        tone: "destructive",
      }));
    if (mayGo) onClose();
  };
  const isSending = useRef(false);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // The second press of a double click comes before `busy` is drawn.
    if (busy || isSending.current) return;
    isSending.current = true;
    try {
      await onSubmit();
    } finally {
      isSending.current = false;
    }
  };
  return (
    <Drawer open={open} onOpenChange={(next) => next || void close()} direction="right">
      <DrawerContent className="w-full max-w-120 sm:max-w-120">
        <form className="flex min-h-0 flex-1 flex-col" onSubmit={(event) => void submit(event)} noValidate>
          <header className="flex h-18 shrink-0 items-center pr-14 pl-6">
            <DrawerTitle>{title}</DrawerTitle>
          </header>
          <DrawerDescription className="sr-only">{t("schedule:subtitle")}</DrawerDescription>
          {/* Whole in a low window, too; what goes on below fades. */}
          <div className="grid min-h-0 flex-1 content-start gap-6 scroll-body mask-[linear-gradient(to_top,transparent,#000_24px)] pt-0.5 pb-6 [@media(max-height:760px)]:gap-4">
            {children}
          </div>
          <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 px-6 pt-3 pb-6 [@media(max-height:760px)]:pt-0 [@media(max-height:760px)]:pb-4">
            {error && (
              <p role="alert" className="min-w-0 flex-1 basis-full text-footnote wrap-anywhere text-error">
                {error}
              </p>
            )}
            <Button variant="outline" disabled={busy} onClick={() => void close()}>
              {t("common:cancel")}
            </Button>
            <Button type="submit" busy={busy}>
              {submitLabel}
            </Button>
          </footer>
        </form>
        {/* Behind the form, which begins with its first field. */}
        <Button
          variant="ghost"
          size="toolbar-icon"
          className="absolute top-5 right-4"
          aria-label={t("common:close")}
          onClick={() => void close()}
        >
          <X />
        </Button>
      </DrawerContent>
    </Drawer>
  );
}
