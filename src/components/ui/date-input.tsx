import { Calendar } from "lucide-react";
import type { ComponentProps } from "react";
import { uiLocale } from "#src/i18n/index.ts";
import { cn } from "./class-names.ts";
import { Input } from "./input.tsx";

type DateInputProps = Omit<ComponentProps<typeof Input>, "type" | "value"> & { /** "2027-03-26" */ value: string };

/** One day. It reads as the user writes dates; who changes it does so in the system's own field and calendar. */
export function DateInput({ value, className, ...props }: DateInputProps) {
  const time = Date.parse(value);
  const text = Number.isNaN(time)
    ? undefined
    : new Intl.DateTimeFormat(uiLocale(), { dateStyle: "medium", timeZone: "UTC" }).format(time);
  return (
    <span className={cn("group/date relative inline-block", className)}>
      <Input
        type="date"
        value={value}
        className={cn(
          "w-full [&::-webkit-calendar-picker-indicator]:opacity-0",
          text !== undefined && "not-focus:text-transparent",
        )}
        {...props}
      />
      {text !== undefined && (
        <span
          aria-hidden
          className="pointer-events-none absolute inset-y-0 left-3 flex items-center text-small group-focus-within/date:hidden"
        >
          {text}
        </span>
      )}
      <Calendar
        aria-hidden
        className="pointer-events-none absolute top-1/2 right-3 size-4 -translate-y-1/2 text-rest"
        strokeWidth={1.75}
      />
    </span>
  );
}
