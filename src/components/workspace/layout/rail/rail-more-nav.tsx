import { ChevronRight, Ellipsis } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { SidebarNavButton } from "#src/components/ui/sidebar-nav-button.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { PrepareLayoutAnimation } from "./group-animation.ts";

export type MoreItem = {
  key: string;
  icon: ReactNode;
  label: string;
  active: boolean;
  onSelect: () => void;
  /** The pointer or the focus is on it. */
  onIntent?: (() => void) | undefined;
};

type RailMoreNavProps = {
  expanded: boolean;
  items: readonly MoreItem[];
  prepareLayoutAnimation: PrepareLayoutAnimation;
};

/** Places that are needed less often. The group opens by itself while one of them is open. */
export function RailMoreNav({ expanded, items, prepareLayoutAnimation }: RailMoreNavProps) {
  const { t } = useTranslation();
  const id = useId();
  const [chosen, setChosen] = useState<boolean>();
  const open = chosen ?? items.some(({ active }) => active);
  if (!items.length) return null;
  const toggle = () => {
    prepareLayoutAnimation(!open);
    setChosen(!open);
  };
  return (
    <>
      <SidebarNavButton
        icon={<Ellipsis aria-hidden />}
        label={t(open && expanded ? "nav.collapseMore" : "more")}
        expanded={expanded}
        aria-expanded={open}
        aria-controls={id}
        trailing={
          <ChevronRight aria-hidden className={cn("size-3.5 text-rest transition-transform", open && "rotate-90")} />
        }
        onClick={toggle}
      />
      <div id={id} hidden={!open}>
        {items.map(({ key, icon, label, active, onSelect, onIntent }) => (
          <SidebarNavButton
            key={key}
            icon={icon}
            label={label}
            expanded={expanded}
            active={active}
            onClick={onSelect}
            onPointerEnter={onIntent}
            onFocus={onIntent}
          />
        ))}
      </div>
    </>
  );
}
