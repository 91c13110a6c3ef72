import { type ComponentProps, type FormEvent, type ReactNode, useState } from "react";
import { useTranslation } from "#src/i18n/auth.ts";
import { Button } from "#src/components/ui/button.tsx";
import type { Fault } from "./failure-texts.ts";

type StepProps = {
  title: string;
  text?: ReactNode;
  onSubmit: () => void;
  children: ReactNode;
};

/** One step on the paper: a title, what it is about, and a form that Enter sends. */
export function Step({ title, text, onSubmit, children }: StepProps) {
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit();
  };
  return (
    <form noValidate onSubmit={submit} className="grid gap-4">
      <div className="mb-3 grid gap-1.5">
        <h2 className="text-page font-semibold tracking-[-0.01em]">{title}</h2>
        {text && <p className="text-small wrap-anywhere text-secondary">{text}</p>}
      </div>
      {children}
    </form>
  );
}

type StepFaultProps = {
  fault: Fault | undefined;
  /** Seconds until the next code can be sent. */
  cooldown?: number;
};

/** What went wrong with the whole step. */
export function StepFault({ fault, cooldown = 0 }: StepFaultProps) {
  if (fault?.at === "pause") return cooldown > 0 && <Pause seconds={cooldown} />;
  return (
    fault?.at === "all" && (
      <p role="alert" className="text-footnote text-error">
        {fault.text}
      </p>
    )
  );
}

/** Counts down on the screen. A screen reader says it once, not every second. */
function Pause({ seconds }: { seconds: number }) {
  const { t } = useTranslation("auth");
  const [atFirst] = useState(seconds);
  return (
    <div className="text-footnote text-error tabular-nums">
      <p role="alert" className="sr-only">
        {t("errors.sendCodeRetryAfter", { seconds: atFirst })}
      </p>
      <p aria-hidden>{t("errors.sendCodeRetryAfter", { seconds })}</p>
    </div>
  );
}

/** The quieter ways on, below the button. */
export const StepLinks = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap justify-between gap-x-4 gap-y-2 text-footnote text-tertiary">{children}</div>
);

export const StepLink = (props: ComponentProps<typeof Button>) => (
  <Button variant="link" size="auto" className="text-footnote" {...props} />
);
