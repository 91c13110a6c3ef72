import type { ReactNode } from "react";
import { SidebarNavButton } from "#src/components/ui/sidebar-nav-button.tsx";
import type { NavEntry } from "./nav-entries.ts";

type PrimaryNavButtonProps = {
  item: NavEntry;
  expanded: boolean;
  active: boolean;
  label: string;
  underConstructionLabel: string;
  onClick: () => void;
  highlighted?: boolean;
  trailing?: ReactNode;
};

export function PrimaryNavButton({
  item: { key, icon: Icon, underConstruction = false },
  expanded,
  active,
  label,
  underConstructionLabel,
  onClick,
  highlighted = false,
  trailing,
}: PrimaryNavButtonProps) {
  return (
    <SidebarNavButton
      data-nav={key}
      icon={<Icon aria-hidden />}
      label={label}
      expanded={expanded}
      active={active && !underConstruction}
      highlighted={highlighted && !underConstruction}
      disabled={underConstruction}
      className={underConstruction ? "cursor-not-allowed text-tertiary hover:bg-transparent hover:text-tertiary" : ""}
      trailing={
        <>
          {underConstruction && <span className="text-caption">{underConstructionLabel}</span>}
          {trailing}
        </>
      }
      onClick={onClick}
    />
  );
}
