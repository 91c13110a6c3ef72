import { Cctv, Check, Tv } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import type { HardwareCandidate } from "#src/stores/hardware/grants.ts";

type FoundThingProps = {
  thing: HardwareCandidate;
  /** Says where it is or what it is, or what went wrong. */
  note: string | undefined;
  hasFailed: boolean;
  /** Stands in place of the button when there is nothing left to do. */
  done: string | false;
  action: string;
  /** The action with the thing's name, for those who hear the page. */
  label: string;
  isBusy: boolean;
  isLocked?: boolean;
  onPress: () => void;
};

/** A camera or television that the device has found at home, with the next step for it. */
export function FoundThing(props: FoundThingProps) {
  const { thing, note, hasFailed, done, action, label, isBusy, isLocked = false, onPress } = props;
  const Icon = thing.type === "tv" ? Tv : Cctv;
  return (
    <li className="flex items-center gap-3 py-2.5">
      <Icon aria-hidden className="size-4 shrink-0 text-rest" strokeWidth={1.75} />
      <div className="min-w-0 flex-1">
        <p className="truncate text-small text-primary">
          <bdi>{thing.name}</bdi>
        </p>
        <p role="status" className={cn("text-footnote", hasFailed ? "text-warning" : "text-tertiary")}>
          {note}
        </p>
      </div>
      {done ? (
        <span className="flex items-center gap-1.5 text-footnote text-secondary">
          <Check aria-hidden className="size-3.5 text-done" />
          {done}
        </span>
      ) : (
        <Button
          variant="outline"
          size="sm"
          busy={isBusy}
          disabled={isLocked || thing.connection_status === "unavailable"}
          aria-label={label}
          onClick={onPress}
        >
          {action}
        </Button>
      )}
    </li>
  );
}
