import { Check, Circle, LoaderCircle, TriangleAlert } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/rental.ts";
import { CREATION_STEPS, type CreationStep } from "#src/stores/cloud-hosts/rental-run.ts";

const icons = {
  complete: <Check className="text-success" />,
  failed: <TriangleAlert className="text-error" />,
  active: <LoaderCircle className="text-accent motion-turn" />,
  pending: <Circle className="scale-40 text-rest" />,
};

function stateOf(at: number, present: number, failed: boolean): keyof typeof icons {
  if (at < present) return "complete";
  if (at > present || present < 0) return "pending";
  return failed ? "failed" : "active";
}

/** The steps of a device that is being made. */
export function ProgressCard({ step, failed }: { step: CreationStep; failed: boolean }) {
  const { t } = useTranslation("rental");
  const steps = [...CREATION_STEPS, "connection"] as const;
  const present = steps.indexOf(step);
  return (
    <ol aria-label={t("progress.title")} className="grid gap-2.5">
      {steps.map((one, at) => {
        const state = stateOf(at, present, failed);
        return (
          <li
            key={one}
            aria-current={state === "active" ? "step" : undefined}
            className={cn(
              "flex items-center gap-2.5 text-small [&>svg]:size-4",
              state === "pending" && "text-tertiary",
              state === "failed" && "text-error",
            )}
          >
            {icons[state]}
            {t(`progress.${one}`)}
            <span className="sr-only">: {t(`progress.state.${state}`)}</span>
          </li>
        );
      })}
    </ol>
  );
}
