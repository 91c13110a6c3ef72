import {
  Armchair,
  Cigarette,
  Coffee,
  CookingPot,
  Volleyball,
  Dumbbell,
  Ellipsis,
  Footprints,
  Gamepad2,
  Guitar,
  type LucideIcon,
  MessageSquare,
  Phone,
  Presentation,
  StretchHorizontal,
  Toilet,
  Undo2,
  CircleDot,
} from "lucide-react";
import { type KeyboardEvent, useEffect, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/community.ts";
import { useOfficeDialogBehavior } from "../windows/use-dialog-behavior.ts";
import { commandButtonStyle, officeCommandActionAngles, type OfficeCommandMenuPlacement } from "./geometry.ts";
import type { OfficeManualAction, OfficeManualActionCommand } from "./manual-actions.ts";

const icons: Readonly<Record<OfficeManualAction, LucideIcon>> = {
  coffee: Coffee,
  lounge: Armchair,
  treadmill: Footprints,
  meeting: Presentation,
  restroom: Toilet,
  workout: StretchHorizontal,
  barbell: Dumbbell,
  gaming: Gamepad2,
  billiards: CircleDot,
  basketball: Volleyball,
  dining: CookingPot,
  guitar: Guitar,
  smoke: Cigarette,
  phone: Phone,
};
/** So many find room around a figure beside "more". */
const ON_FIRST_PAGE = 5;
const BUTTON =
  "absolute grid cursor-pointer place-items-center rounded-full bg-elevated text-primary shadow-float transition-colors hover:bg-fill aria-disabled:cursor-default aria-disabled:text-rest aria-disabled:hover:bg-elevated [&>svg]:size-4.5 [&>svg]:stroke-[1.75]";

export interface OfficeAgentCommandMenuProps {
  agentName: string;
  /** Whoever works can only be spoken to. */
  chatOnly: boolean;
  /** In pixels of the office's picture. */
  place: OfficeCommandMenuPlacement;
  actions: readonly OfficeManualActionCommand[];
  onSelect: (activity: string) => void;
  onResume: () => void;
  onChat: () => void;
  onClose: () => void;
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>("[role='menuitem']")];
  const at = items.indexOf(document.activeElement as HTMLElement);
  if (at < 0) return;
  const last = items.length - 1;
  const next = {
    ArrowRight: at === last ? 0 : at + 1,
    ArrowDown: at === last ? 0 : at + 1,
    ArrowLeft: at === 0 ? last : at - 1,
    ArrowUp: at === 0 ? last : at - 1,
    Home: 0,
    End: last,
  }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  items[next]!.focus();
}

/** What one can ask of a figure, in a ring around it. */
export function OfficeAgentCommandMenu(props: OfficeAgentCommandMenuProps) {
  const { agentName, chatOnly, place, actions, onSelect, onResume, onChat, onClose } = props;
  const { t } = useTranslation("community");
  const [isFurther, setFurther] = useState(false);
  const { dialogRef } = useOfficeDialogBehavior({ onClose });
  useEffect(() => {
    const press = ({ target }: PointerEvent) => {
      if (!(target instanceof Node && dialogRef.current?.contains(target))) onClose();
    };
    addEventListener("pointerdown", press, { capture: true });
    addEventListener("blur", onClose);
    return () => {
      removeEventListener("pointerdown", press, { capture: true });
      removeEventListener("blur", onClose);
    };
  }, [dialogRef, onClose]);
  const { side: _side, ...box } = place;
  const hasMore = actions.length > ON_FIRST_PAGE + 1;
  const shown = !hasMore ? actions : isFurther ? actions.slice(ON_FIRST_PAGE) : actions.slice(0, ON_FIRST_PAGE);
  const angles = officeCommandActionAngles(shown.length + Number(hasMore && !isFurther));
  const styleAt = (angle: number) => commandButtonStyle({ angle, width: place.width, height: place.height });
  const chat = (
    <IconTooltip label={t("office.menu.chat")}>
      <button
        type="button"
        role="menuitem"
        data-office-command-bubble="true"
        className={cn(BUTTON, "bg-brand text-on-brand hover:bg-brand-hover", chatOnly && "inset-0 size-full")}
        style={chatOnly ? undefined : styleAt(0)}
        onClick={onChat}
      >
        <MessageSquare aria-hidden />
      </button>
    </IconTooltip>
  );
  return (
    <div
      ref={dialogRef}
      role="menu"
      tabIndex={-1}
      aria-label={t("office.menu.title", { name: agentName })}
      data-office-agent-command-menu="true"
      className="pointer-events-none absolute z-7 outline-none *:pointer-events-auto"
      style={box}
      onKeyDown={moveFocus}
      onContextMenu={(event) => event.preventDefault()}
    >
      {chat}
      {!chatOnly &&
        shown.map(({ activity, state }, index) => {
          const Icon = icons[activity as OfficeManualAction];
          const name = t(`office.menu.actions.${activity as OfficeManualAction}`);
          const isReady = state === "ready";
          const label = isReady ? name : `${name} · ${t(`office.menu.${state}`)}`;
          return (
            <IconTooltip key={activity} label={label}>
              <button
                type="button"
                role="menuitem"
                aria-disabled={!isReady}
                className={BUTTON}
                style={styleAt(angles[index]!)}
                onClick={() => isReady && onSelect(activity)}
              >
                <Icon aria-hidden />
              </button>
            </IconTooltip>
          );
        })}
      {!chatOnly && hasMore && !isFurther && (
        <IconTooltip label={t("office.menu.more")}>
          <button
            type="button"
            role="menuitem"
            className={BUTTON}
            style={styleAt(angles.at(-1)!)}
            onClick={() => setFurther(true)}
          >
            <Ellipsis aria-hidden />
          </button>
        </IconTooltip>
      )}
      {!chatOnly && (
        <IconTooltip label={t(isFurther ? "office.menu.back" : "office.menu.resume")}>
          <button
            type="button"
            role="menuitem"
            className={BUTTON}
            style={styleAt(180)}
            onClick={() => (isFurther ? setFurther(false) : onResume())}
          >
            <Undo2 aria-hidden />
          </button>
        </IconTooltip>
      )}
    </div>
  );
}
