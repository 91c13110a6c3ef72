import type { PointerEvent, ReactNode } from "react";
import { ContextMenu, type MenuItem } from "#src/components/ui/context-menu.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import { GeneratedAppMoreButton } from "./tile.tsx";

type GeneratedAppRowProps = {
  name: string;
  tile: ReactNode;
  badges?: ReactNode;
  description?: string;
  /** A last, quiet line. */
  meta?: ReactNode;
  /** What a press anywhere on the row does, in words. */
  openLabel: string;
  onOpen?: (() => void) | undefined;
  menu?: readonly MenuItem[];
  /** Stands at the end, where the menu never moves it. */
  action?: ReactNode;
  testId?: string;
};

/** Names and descriptions that don't fit can be read whole by whoever rests on them. */
function tellCutTexts({ currentTarget: row }: PointerEvent<HTMLElement>): void {
  const cut = [...row.querySelectorAll<HTMLElement>("[data-may-be-cut]")].filter(
    ({ scrollWidth, clientWidth }) => scrollWidth > clientWidth,
  );
  row.title = cut.map(({ textContent }) => textContent).join("\n");
}

/** One app in a list. */
export function GeneratedAppRow({
  name,
  tile,
  badges,
  description,
  meta,
  openLabel,
  onOpen,
  menu = [],
  action,
  testId,
}: GeneratedAppRowProps) {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <ContextMenu items={menu}>
      <li
        data-testid={testId}
        onPointerEnter={tellCutTexts}
        className="group/app relative flex h-20 min-w-0 max-md:h-auto max-md:min-h-20 max-md:py-2 items-center gap-3.5 rounded-card pr-2 pl-4 transition-colors focus-within:bg-fill hover:bg-fill has-[[aria-expanded=true]]:bg-fill"
      >
        {onOpen && (
          <button
            type="button"
            aria-label={openLabel}
            className="absolute inset-0 cursor-pointer rounded-card"
            onClick={onOpen}
          />
        )}
        <span className="pointer-events-none">{tile}</span>
        <span className="pointer-events-none relative grid min-w-0 flex-1 text-footnote text-tertiary touch:pr-9">
          <span className="flex min-w-0 items-center gap-x-2 max-md:flex-wrap">
            <span data-may-be-cut="" className="truncate text-small font-medium text-primary">
              {name}
            </span>
            <span className="-my-px flex shrink-0 gap-1 empty:hidden">{badges}</span>
          </span>
          {description && (
            <span data-may-be-cut="" className="truncate">
              {description}
            </span>
          )}
          {meta && <span className="flex min-w-0 items-center gap-2 text-caption empty:hidden">{meta}</span>}
          {/* Nothing is cut for a menu that isn't shown: it lies over the end of the words. */}
          {menu.length > 0 && (
            <span className="pointer-events-auto absolute inset-y-0 right-0 grid place-items-center bg-fill pl-1 shown-near transition-opacity group-focus-within/app:opacity-100 group-hover/app:opacity-100 has-[[aria-expanded=true]]:opacity-100 touch:bg-transparent">
              <Dropdown items={menu} onSelect={() => {}} placement="bottomRight">
                <GeneratedAppMoreButton aria-label={t("apps:menu.more", { name })} />
              </Dropdown>
            </span>
          )}
        </span>
        {action && <span className="relative">{action}</span>}
      </li>
    </ContextMenu>
  );
}
