import { Check } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { httpStatusOf } from "#src/services/local-server/index.ts";

/** Why a thing at home couldn't be reached, in the user's words. */
export function useTrouble() {
  const { t } = useTranslation("connections");
  return (cause: unknown): string => {
    const status = httpStatusOf(cause);
    if (status === 401 || status === 403 || status === 422) return t("atHome.trouble.refused");
    return t(status === undefined ? "atHome.trouble.device" : "atHome.trouble.unreachable");
  };
}

type ThingDialogProps = {
  title: string;
  isBusy: boolean;
  trouble?: string | undefined;
  /** What has just worked. */
  done?: string | undefined;
  submit?: { label: string; isBusy: boolean; onSubmit: () => void } | undefined;
  /** The user is asked first. */
  remove?: { name: string; onRemove: () => void } | undefined;
  children: ReactNode;
  onClose: () => void;
};

/** The frame of everything that is set up at home. It stays open while something is under way. */
export function ThingDialog({ title, isBusy, trouble, done, submit, remove, children, onClose }: ThingDialogProps) {
  const { t } = useTranslation(["connections", "common"]);
  const confirm = useConfirm();
  const askToRemove = async ({ name, onRemove }: NonNullable<typeof remove>) => {
    const title = t("atHome.removeNamed", { name });
    if (await confirm({ title, confirmLabel: t("atHome.remove"), tone: "destructive" })) onRemove();
  };
  return (
    <Modal
      open
      title={title}
      onClose={() => isBusy || onClose()}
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
          <Button variant="outline" className="ml-auto" disabled={isBusy} onClick={onClose}>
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
        id="thing-at-home"
        noValidate
        className="grid gap-4 pt-1"
        onSubmit={(event) => {
          event.preventDefault();
          submit?.onSubmit();
        }}
      >
        {children}
      </form>
    </Modal>
  );
}
