import { Check } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Modal } from "#src/components/ui/modal.tsx";

export type SetupStep = { id: string; label: string };

type IMChannelSetupDialogProps = {
  title: ReactNode;
  steps: readonly SetupStep[];
  /** Counted from 1. */
  currentStep: number;
  onClose: () => void;
  children: ReactNode;
};

/** The window of a set-up that has several steps. */
export const IMChannelSetupDialog = ({ title, steps, currentStep, onClose, children }: IMChannelSetupDialogProps) => (
  <Modal open onClose={onClose} title={title} maskClosable={false}>
    <SetupStepChips steps={steps} currentStep={currentStep} />
    {children}
  </Modal>
);

export const SetupStepChips = ({ steps, currentStep }: Pick<IMChannelSetupDialogProps, "steps" | "currentStep">) => (
  <ol className="mt-3 mb-5 flex gap-1.5">
    {steps.map(({ id, label }, at) => {
      const isDone = at + 1 < currentStep;
      const isCurrent = at + 1 === currentStep;
      return (
        <li
          key={id}
          aria-current={isCurrent ? "step" : undefined}
          className={cn(
            "flex h-7 min-w-0 flex-1 items-center justify-center gap-1.5 rounded-full px-2 text-caption",
            isCurrent ? "bg-brand-soft font-medium text-primary" : "bg-fill text-tertiary",
          )}
        >
          {isDone ? <Check aria-hidden className="size-3 shrink-0 text-success" /> : <span aria-hidden>{at + 1}</span>}
          <span className="truncate">{label}</span>
        </li>
      );
    })}
  </ol>
);
