import { CircleCheck } from "lucide-react";
import { type FormEvent, type ReactNode, useId } from "react";
import { Button } from "#src/components/ui/button.tsx";

type StepProps = {
  title?: ReactNode;
  text?: ReactNode;
  children?: ReactNode;
  /** The buttons below. */
  actions?: ReactNode;
  onSubmit?: () => void;
};

/** One step of a change: what is wanted, the fields, and the ways on. */
export function Step({ title, text, children, actions, onSubmit }: StepProps) {
  const id = useId();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit?.();
  };
  return (
    <form
      noValidate

      aria-labelledby={title ? id : undefined}
      onSubmit={submit}
      className="grid max-w-100 gap-4"
    >
      {(title || text) && (
        <div className="grid gap-1">
          {title && (
            <h3 id={id} className="text-small font-semibold">
              {title}
            </h3>
          )}
          {text && <p className="text-small wrap-anywhere text-secondary">{text}</p>}
        </div>
      )}
      {children}
      {actions && <div className="flex flex-wrap items-center gap-2">{actions}</div>}
    </form>
  );
}

export const StepProblem = ({ children }: { children: ReactNode }) =>
  children && (
    <p role="alert" className="text-footnote text-error">
      {children}
    </p>
  );

type DoneProps = { title: ReactNode; text?: ReactNode; action: string; onDone: () => void; children?: ReactNode };

/** Something is finished, and there is one way on. */
export function DoneView({ title, text, action, onDone, children }: DoneProps) {
  return (
    <Step
      title={
        <span role="status" className="flex items-center gap-2">
          <CircleCheck aria-hidden className="shrink-0 text-success" />
          {title}
        </span>
      }
      text={text}
      onSubmit={onDone}
      actions={
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the only thing left to do
        <Button autoFocus type="submit">
          {action}
        </Button>
      }
    >
      {children}
    </Step>
  );
}
