import { Ellipsis } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { ContextMenu, type MenuItem } from "#src/components/ui/context-menu.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";

type MeetingRowProps = {
  icon: ReactNode;
  title: string;
  subtitle: string;
  /** Where the meeting stands; nothing when it is simply there. */
  state?: ReactNode;
  /** Its button takes the place of the state, under the pointer and for the keyboard. */
  menu?: readonly MenuItem[];
  onPress: () => void;
  pressed?: boolean;
};

/** The menu comes under the pointer and for the keyboard, and is always there where nothing can point. */
const MAKES_ROOM =
  "group-hover/row:mr-10 group-has-[:focus-visible]/row:mr-10 group-has-[[data-menu]_[aria-expanded=true]]/row:mr-10 touch:mr-10";
/** A button in the state mustn't move away from the pointer, so the menu stands before it. */
const BEFORE_BUTTON =
  "order-1 group-has-[[data-row-state]_button]/row:relative group-has-[[data-row-state]_button]/row:right-0";
const SHOWN_WHEN_WANTED =
  "shown-near group-hover/row:opacity-100 group-has-[:focus-visible]/row:opacity-100 has-[[aria-expanded=true]]:opacity-100";

/** One meeting of the list. */
export function MeetingRow({ icon, title, subtitle, state, menu, onPress, pressed }: MeetingRowProps) {
  const { t } = useTranslation("meeting");
  return (
    <ContextMenu items={menu ?? []}>
      <div
        className={cn(
          "group/row relative -mx-3 flex min-h-15 items-center gap-x-3.5 rounded-[10px] px-3 max-md:flex-wrap max-md:py-2.5 transition-colors hover:bg-fill has-[>button:focus-visible]:bg-fill",
          pressed && "bg-fill",
        )}
      >
        <span className="grid size-9.5 shrink-0 place-items-center rounded-[10px] bg-fill text-rest group-hover/row:bg-surface">
          {icon}
        </span>
        <button
          type="button"
          data-row-stop=""
          aria-expanded={pressed}
          className={cn(
            "min-w-0 flex-1 basis-0 cursor-pointer text-left outline-none after:absolute after:inset-0 after:rounded-[10px] focus-visible:after:outline-3 focus-visible:after:outline-ring",
            menu && "touch:pr-9",
          )}
          onClick={onPress}
        >
          <span className="block truncate text-small font-medium">{title}</span>
          <span className="block truncate text-caption/[1.125rem] text-tertiary tabular-nums">{subtitle}</span>
        </button>
        {state && (
          <span
            data-row-state=""
            className={cn(
              // In a narrow window it would leave the title no room.
              "order-2 shrink-0 text-footnote text-secondary tabular-nums has-[button]:mr-0! max-md:basis-full max-md:pl-13",
              menu && MAKES_ROOM,
            )}
          >
            {state}
          </span>
        )}
        {menu && (
          <span data-menu="" className={cn("absolute right-3", BEFORE_BUTTON, SHOWN_WHEN_WANTED)}>
            <Dropdown placement="bottomRight" items={menu} onSelect={() => {}}>
              <Button variant="ghost" size="icon-sm" aria-label={t("moreOf", { name: title })}>
                <Ellipsis />
              </Button>
            </Dropdown>
          </span>
        )}
      </div>
    </ContextMenu>
  );
}
