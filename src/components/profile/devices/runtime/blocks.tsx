import { Circle, CircleAlert, CircleCheck, CircleX, Info } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { clampPercent } from "#src/utils/device-figures/figures.ts";
import { percentText } from "#src/utils/percent-text.ts";

const RADIUS = 26;
const AROUND = 2 * Math.PI * RADIUS;

const loadText = (percent: number) => (Number.isFinite(percent) ? percentText(clampPercent(percent)) : "–");

/** A ring that fills with the load. */
export function RuntimeCpuGauge({ percent }: { percent: number }) {
  return (
    <svg viewBox="0 0 64 64" aria-hidden className="size-16 -rotate-90">
      <circle cx="32" cy="32" r={RADIUS} fill="none" strokeWidth="6" className="stroke-fill-active" />
      <circle
        cx="32"
        cy="32"
        r={RADIUS}
        fill="none"
        strokeWidth="6"
        strokeLinecap="round"
        strokeDasharray={AROUND}
        strokeDashoffset={AROUND * (1 - clampPercent(percent) / 100)}
        className={cn("stroke-mark transition-[stroke-dashoffset]", clampPercent(percent) === 0 && "opacity-0")}
      />
    </svg>
  );
}

type CardProps = { title: string; totalLabel: string; percent: number };

export const RuntimeCpuCard = ({ title, totalLabel, percent }: CardProps) => (
  <div className="flex items-center gap-6 py-4">
    <div className="flex-1">
      <h3 className="text-small">{title}</h3>
      <p className="text-footnote text-tertiary">{totalLabel}</p>
    </div>
    <span className="text-title font-semibold tabular-nums">{loadText(percent)}</span>
    <RuntimeCpuGauge percent={percent} />
  </div>
);

type MemoryProps = { title: string; used: string | undefined; total: string | undefined; percent: number };

export const RuntimeMemoryCard = ({ title, used = "–", total = "–", percent }: MemoryProps) => (
  <div className="grid gap-2.5 py-4">
    <div className="flex items-baseline gap-6">
      <h3 className="flex-1 text-small">{title}</h3>
      <span className="text-footnote text-tertiary tabular-nums">
        {used} / {total}
      </span>
      <span className="w-12 text-right text-small font-medium tabular-nums">{loadText(percent)}</span>
    </div>
    <div aria-hidden className="h-2 overflow-hidden rounded-[2px] bg-fill-active">
      <div className="h-full bg-mark transition-[width]" style={{ width: `${clampPercent(percent)}%` }} />
    </div>
  </div>
);

const LEVELS = {
  error: { Icon: CircleX, color: "text-error" },
  warn: { Icon: CircleAlert, color: "text-warning" },
  success: { Icon: CircleCheck, color: "text-success" },
  info: { Icon: Info, color: "text-tertiary" },
};
export type EventLevel = keyof typeof LEVELS;

export function LevelIcon({ level }: { level: string }) {
  const { Icon, color } = LEVELS[level as EventLevel] ?? { Icon: Circle, color: "text-rest" };
  return <Icon aria-hidden className={cn("size-4 shrink-0", color)} strokeWidth={1.75} />;
}
