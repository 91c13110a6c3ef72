import { FileSearch, type LucideIcon, Mail, Utensils } from "lucide-react";
import { useRef } from "react";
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

type LandingStartsProps = { onPrompt: (prompt: string) => Promise<void> | undefined };

/** Ways to begin, each one press. */
export function LandingStarts({ onPrompt }: LandingStartsProps) {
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
          <li key={name} className="h-11 border-b border-line last:border-none">
            <button
              type="button"
              className="flex size-full cursor-pointer items-center gap-3 text-left text-small text-secondary transition-colors hover:text-primary"
              onClick={() => void submit(t(`landing.starts.${name}`))}
            >
              <Icon className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
              <span className="truncate">{t(`landing.starts.${name}`)}</span>
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}
