import { useEffect, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { useReducedMotion } from "#src/utils/reduced-motion.ts";

const EXAMPLES = ["promise", "recipe", "offer", "morning"] as const;
const FIRST_MS = 700;
const CHARACTER_MS = 28;
const HOLD_MS = 4000;

/** What can be asked of a memory, one example after the other. */
export function IntroPreview() {
  const { t } = useTranslation("memory");
  const [at, setAt] = useState(0);
  return (
    <div
      role="group"
      aria-label={t("intro.previewLabel")}
      className="flex h-48 flex-col justify-between rounded-card bg-canvas p-4 select-none"
    >
      <Example key={at} name={EXAMPLES[at]!} onDone={() => setAt((at + 1) % EXAMPLES.length)} />
      <div aria-hidden className="flex gap-1.5">
        {EXAMPLES.map((name, place) => (
          <span key={name} className={cn("size-1.5 rounded-[1px] bg-line-strong", place === at && "bg-rest")} />
        ))}
      </div>
    </div>
  );
}

function Example({ name, onDone }: { name: (typeof EXAMPLES)[number]; onDone: () => void }) {
  const { t } = useTranslation("memory");
  const isStill = useReducedMotion();
  const answer = Array.from(t(`intro.examples.${name}.answer`));
  const [typed, setTyped] = useState(0);
  const shown = isStill ? answer.length : typed;
  const isWhole = shown >= answer.length;
  useEffect(() => {
    const next = isWhole ? onDone : () => setTyped(shown + 1);
    const timer = setTimeout(next, isWhole ? HOLD_MS : shown ? CHARACTER_MS : FIRST_MS);
    return () => clearTimeout(timer);
  }, [isWhole, shown, onDone]);
  return (
    <div className="flex flex-col gap-3 text-small">
      <p className="max-w-[90%] self-end rounded-bubble rounded-br-control bg-said px-3.5 py-2">
        {t(`intro.examples.${name}.question`)}
      </p>
      {/* What isn't typed yet has its place already, and is read out. */}
      <p>
        {answer.slice(0, shown).join("")}
        <span className="opacity-0">{answer.slice(shown).join("")}</span>
      </p>
    </div>
  );
}
