import { ChevronDown } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";
import { isTaskModelId, TASK_MODEL_IDS } from "./manual-draft.ts";

export const TASK_MODEL_NAMES: Readonly<Record<string, string>> = { lite: "Lite", pro: "Pro", max: "Max" };
export const TASK_MODEL_DESCRIPTION_KEYS = {
  lite: "chat:modelPicker.tiers.lite",
  pro: "chat:modelPicker.tiers.pro",
  max: "chat:modelPicker.tiers.max",
} as const;

type TaskModelPickerProps = {
  value: string;
  onChange: (id: string) => void;
  disabled?: boolean;
  className?: string | undefined;
};

/** Which model does the task. */
export function TaskModelPicker({ value, onChange, disabled = false, className }: TaskModelPickerProps) {
  const { t } = useTranslation(["schedule", "chat"]);
  const name = TASK_MODEL_NAMES[value] ?? value;
  const look = cn(
    "inline-flex h-7 items-center gap-1 rounded-chip px-2 text-footnote text-secondary",
    !disabled && "cursor-pointer hover:bg-fill hover:text-primary",
    className,
  );
  if (disabled) return <span className={look}>{name}</span>;
  const items = TASK_MODEL_IDS.map((id) => ({
    key: id,
    selected: id === value,
    label: (
      <span className="grid">
        <span>{TASK_MODEL_NAMES[id]}</span>
        <span className="text-caption text-tertiary">{t(TASK_MODEL_DESCRIPTION_KEYS[id as "max"])}</span>
      </span>
    ),
  }));
  return (
    <Dropdown items={items} placement="topLeft" onSelect={(id) => isTaskModelId(id) && onChange(id)}>
      <button
        type="button"
        title={t("schedule:model.label")}
        aria-label={t("schedule:model.current", { name })}
        className={look}
      >
        {name}
        <ChevronDown className="size-3.5 text-rest" aria-hidden />
      </button>
    </Dropdown>
  );
}
