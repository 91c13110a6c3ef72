import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useWordsAtStake } from "#src/hooks/use-words-at-stake.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { FeedbackForm, type FormState } from "./feedback-form.tsx";
import { closeFeedback, useFeedbackDialog } from "./open-feedback.ts";

const FORM = "feedback-dialog-form";
const begun: FormState = { dirty: false, submitting: false, canSubmit: false };

export function FeedbackDialog() {
  const { t } = useTranslation(["profile", "common"]);
  const open = useFeedbackDialog((state) => state.open);
  const confirm = useConfirm();
  const [state, setState] = useState(begun);
  useWordsAtStake(() => open && state.dirty);
  const close = async () => {
    if (state.submitting) return;
    const isSure =
      !state.dirty ||
      (await confirm({
        title: t("help.form.leaveTitle"),
        description: t("help.form.leaveText"),
        confirmLabel: t("help.form.leave"),
        cancelLabel: t("help.form.stay"),
        tone: "destructive",
      }));
    if (isSure) closeFeedback();
  };
  return (
    <Modal
      open={open}
      onClose={() => void close()}
      title={t("help.submit.title")}
      width="max-w-140"
      closable={!state.submitting}
      footer={
        <>
          <Button variant="outline" disabled={state.submitting} onClick={() => void close()}>
            {t("common:cancel")}
          </Button>
          <Button type="submit" form={FORM} disabled={!state.canSubmit} busy={state.submitting}>
            {t("help.submit.submitButton")}
          </Button>
        </>
      }
    >
      <div className="pt-3">
        <FeedbackForm
          id={FORM}
          onState={setState}
          onSent={() => {
            closeFeedback();
            notify.success(t("help.form.sent"), { id: "feedback" });
          }}
        />
      </div>
    </Modal>
  );
}
