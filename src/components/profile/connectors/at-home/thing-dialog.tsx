import { Check } from "lucide-react";
import { type ReactNode, useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useCloseForm } from "#src/hooks/use-close-form.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { wasSignInRefused } from "#src/services/hardware/enrollment.ts";
import { httpStatusOf } from "#src/services/local-server/index.ts";

/** Why a thing at home couldn't be reached, in the user's words. */
export function useTrouble() {
  const { t } = useTranslation("connections");
  return (cause: unknown): string => {
    if (wasSignInRefused(cause)) return t("atHome.trouble.refused");
    return t(httpStatusOf(cause) === undefined ? "atHome.trouble.device" : "atHome.trouble.unreachable");
  };
}

const hasText = (fields: ReadonlySet<HTMLInputElement>): boolean => [...fields].some(({ value }) => value !== "");

type ThingDialogProps = {
  title: string;
  isBusy: boolean;
  trouble?: string | undefined;
  /** What has just worked. */
  done?: string | undefined;
  submit?: { label: string; isBusy: boolean; onSubmit: () => void } | undefined;
  /** The user is asked first. `what` goes with it. */
  remove?: { name: string; what?: string; onRemove: () => void } | undefined;
  children: ReactNode;
  onClose: () => void;
};

/** The frame of everything that is set up at home. It stays open while something is under way. */
export function ThingDialog({ title, isBusy, trouble, done, submit, remove, children, onClose }: ThingDialogProps) {
  const { t } = useTranslation(["connections", "common"]);
  const confirm = useConfirm();
  const askToRemove = async ({ name, what: description, onRemove }: NonNullable<typeof remove>) => {
    const title = t("atHome.removeNamed", { name });
    if (await confirm({ title, description, confirmLabel: t("atHome.remove"), tone: "destructive" })) onRemove();
  };
  const form = useRef<HTMLFormElement>(null);
  /** The fields in which something was typed since the form was last sent, and those of before. */
  const typed = useRef({ open: new Set<HTMLInputElement>(), sent: new Set<HTMLInputElement>() });
  const hasWords = () => {
    const { open, sent } = typed.current;
    // With a wrong field nothing has left the form.
    const isInVain = trouble !== undefined || Boolean(form.current?.querySelector("[aria-invalid=true]"));
    return hasText(open) || (isInVain && hasText(sent));
  };
  const leave = useCloseForm(hasWords, onClose);
  const close = () => {
    if (!isBusy) leave();
  };
  return (
    <Modal
      open
      title={title}
      onClose={close}
      footer={
        // How it went stands beside the buttons: at the end of a long form nobody would see it.
        <div className="flex w-full flex-wrap items-center gap-2">
          {trouble && (
            <p role="alert" className="mb-1 w-full text-footnote text-error">
              {trouble}
            </p>
          )}
          {done && (
            <p role="status" className="mb-1 flex w-full items-center gap-1.5 text-footnote text-secondary">
              <Check aria-hidden className="size-4 text-done" />
              {done}
            </p>
          )}
          {remove && (
            <Button
              variant="ghost"
              className="mr-auto text-error"
              disabled={isBusy}
              onClick={() => void askToRemove(remove)}
            >
              {t("atHome.remove")}
            </Button>
          )}
          <Button variant="outline" className="ml-auto" disabled={isBusy} onClick={close}>
            {t("common:close")}
          </Button>
          {submit && (
            <Button type="submit" form="thing-at-home" busy={submit.isBusy} disabled={isBusy}>
              {submit.label}
            </Button>
          )}
        </div>
      }
    >
      <form
        ref={form}
        id="thing-at-home"
        noValidate
        className="grid gap-4 pt-1"
        onInput={({ target }) => {
          if (target instanceof HTMLInputElement && /^(text|password)$/.test(target.type))
            typed.current.open.add(target);
        }}
        onSubmit={(event) => {
          event.preventDefault();
          const { open, sent } = typed.current;
          typed.current = { open: new Set(), sent: new Set([...sent, ...open]) };
          submit?.onSubmit();
        }}
      >
        {children}
      </form>
    </Modal>
  );
}
