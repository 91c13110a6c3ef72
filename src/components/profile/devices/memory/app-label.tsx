import { AppWindow } from "lucide-react";
import { useEffect, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useInSight } from "#src/components/workspace/chat/motion/use-in-sight.ts";
import { useAppLooks, wantAppLook } from "#src/stores/portable-memory/app-looks.ts";
import { appName } from "./exclusions/use-exclusions.ts";

type Props = {
  /** As the journal has it. */
  name: string;
  /** What to call it until its own name is known. */
  displayName?: string | undefined;
  className?: string | undefined;
};

/** A program with its icon and its name for people, which come once somebody sees them. */
export function MemoryAppLabel({ name, displayName = appName(name), className }: Props) {
  const label = useRef<HTMLSpanElement>(null);
  const look = useAppLooks((looks) => looks[name]);
  const isSeen = useInSight(label, look === undefined);
  useEffect(() => {
    if (isSeen) wantAppLook(name);
  }, [isSeen, name]);
  return (
    <span ref={label} className={cn("flex min-w-0 items-center gap-2", className)}>
      {look?.iconDataUrl ? (
        <img src={look.iconDataUrl} alt="" className="size-5 shrink-0 rounded-[4px]" />
      ) : (
        <AppWindow aria-hidden className="mx-0.5 shrink-0 text-rest" />
      )}
      <bdi className="truncate">{look?.displayName ?? displayName}</bdi>
    </span>
  );
}
