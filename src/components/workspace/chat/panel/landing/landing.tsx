import { CalendarClock, FileSearch, type LucideIcon, Mail, Utensils } from "lucide-react";
import { type ReactNode, useRef } from "react";
import { useTranslation } from "#src/i18n/index.ts";

export function LandingGreeting() {
  const { t } = useTranslation("chat");
  return (
    <div className="shrink-0 px-6 pt-[max(15vh,43vh-224px)] pb-5">
      <h1 className="mx-auto max-w-(--column) px-(--column-inset) text-display font-semibold tracking-(--tracking-display)">
        {t("landing.title")}
      </h1>
    </div>
  );
}

const STARTS = [
  ["dinners", Utensils],
  ["letters", Mail],
  ["report", FileSearch],
] as const satisfies [string, LucideIcon][];

type LandingStartsProps = {
  onPrompt: (prompt: string) => Promise<void> | undefined;
  /** Gets the beginning of a task that the user completes. */
  onPlan: (draft: string) => void;
};

/** Ways to begin, each one press; the last one is a task that the user may still change. */
export function LandingStarts({ onPrompt, onPlan }: LandingStartsProps) {
  const { t } = useTranslation("chat");
  const isSubmitting = useRef(false);
  const submit = async (prompt: string) => {
    if (isSubmitting.current) return;
    isSubmitting.current = true;
    try {
      await onPrompt(prompt);
    } finally {
      isSubmitting.current = false;
    }
  };
  return (
    <div className="w-full shrink-0 px-6 pt-5 pb-8">
      <ul className="mx-auto max-w-(--column) px-(--column-inset)">
        {STARTS.map(([name, Icon]) => (
          <Start key={name} icon={Icon} onClick={() => void submit(t(`landing.starts.${name}`))}>
            {t(`landing.starts.${name}`)}
          </Start>
        ))}
        <Start icon={CalendarClock} kind={t("landing.schedule")} onClick={() => onPlan(t("landing.plan"))}>
          {t("landing.plan")}
        </Start>
      </ul>
    </div>
  );
}

type StartProps = { icon: LucideIcon; kind?: string; onClick: () => void; children: ReactNode };

function Start({ icon: Icon, kind, ...props }: StartProps) {
  return (
    <li className="h-11 border-b border-line last:border-none">
      <button
        type="button"
        className="flex size-full cursor-pointer items-center gap-3 text-left text-small text-secondary transition-colors hover:text-primary"
        onClick={props.onClick}
      >
        <Icon className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
        <span className="min-w-0 flex-1 truncate">{props.children}</span>
        {kind && <span className="shrink-0 text-footnote text-tertiary">{kind}</span>}
      </button>
    </li>
  );
}
