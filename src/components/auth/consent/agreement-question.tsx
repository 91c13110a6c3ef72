import type { ReactNode } from "react";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Modal, type ModalProps } from "#src/components/ui/modal.tsx";

type AgreementQuestionProps = Pick<ModalProps, "open" | "title" | "appearance"> & {
  /** What the answers are called. */
  answers: { agree: string; disagree: string };
  onAgree: () => void;
  onDisagree: () => void;
  children: ReactNode;
};

/** Waits for an answer: a click beside it gives none, and Escape disagrees. */
export function AgreementQuestion({ answers, onAgree, onDisagree, ...dialog }: AgreementQuestionProps) {
  return (
    <Modal
      {...dialog}
      onClose={onDisagree}
      closable={false}
      maskClosable={false}
      footer={
        <>
          <Button variant="outline" size="dialog" onClick={onDisagree}>
            {answers.disagree}
          </Button>
          {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the answer lies behind many links */}
          <AgreeButton autoFocus size="dialog" onClick={onAgree}>
            {answers.agree}
          </AgreeButton>
        </>
      }
    />
  );
}
