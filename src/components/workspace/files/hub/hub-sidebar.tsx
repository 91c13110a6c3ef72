import {
  Bot,
  ChevronDown,
  Clock,
  File,
  FileText,
  Film,
  Folder,
  HardDrive,
  History,
  Image,
  Music,
  Plus,
  Trash2,
} from "lucide-react";
import { type ReactNode, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import type { MenuItem } from "#src/components/ui/menu/items.ts";
import { ContextMenu } from "#src/components/ui/context-menu.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { FileTag } from "#src/services/local-server/domains/file-tags.ts";
import { FileTagDot } from "./entry.tsx";
import type { HubPlace, HubView } from "./places.ts";
import type { TagActions } from "./use-tag-actions.tsx";

const GROUPS = [
  [
    [undefined, Folder],
    ["outputs", Bot],
    ["recent", Clock],
  ],
  [
    ["images", Image],
    ["videos", Film],
    ["audios", Music],
    ["documents", FileText],
    ["others", File],
  ],
] as const;
const LAST = [
  ["disks", HardDrive],
  ["snapshot", History],
  ["recycle", Trash2],
] as const;

type HubSidebarProps = {
  place: HubPlace;
  tags: readonly FileTag[];
  tagsFailed: boolean;
  tagActions: TagActions;
  onPlace: (place: HubPlace) => void;
  onReloadTags: () => void;
};

type PlacesMenuProps = Pick<HubSidebarProps, "place" | "tags" | "onPlace">;

/** The same ways where a phone has no room for them beside the files. */
export function PlacesMenu({ place, tags, onPlace }: PlacesMenuProps) {
  const { t } = useTranslation("content");
  const view = (value: HubView | undefined, Icon: typeof Folder): MenuItem => ({
    key: value ?? "mine",
    label: t(`hub.${value ?? "mine"}`),
    icon: <Icon />,
    selected: place.tag === undefined && place.view === value,
    onClick: () => onPlace({ view: value }),
  });
  const line = (key: string): MenuItem => ({ type: "divider", key });
  const items = [
    ...GROUPS.flatMap((group, at) => [...group.map(([value, Icon]) => view(value, Icon)), line(`d${at}`)]),
    ...tags.map((tag) => ({
      key: `tag-${tag.id}`,
      label: tag.name,
      icon: <FileTagDot tag={tag} />,
      selected: place.tag === tag.id,
      onClick: () => onPlace({ tag: tag.id }),
    })),
    ...(tags.length > 0 ? [line("tags")] : []),
    ...LAST.map(([value, Icon]) => view(value, Icon)),
  ];
  return (
    <div className="px-4 @min-[36rem]/hub:hidden">
      <Dropdown items={items} onSelect={() => {}}>
        <Button variant="ghost" size="toolbar" className="max-w-full px-2">
          <span className="truncate">
            {tags.find(({ id }) => id === place.tag)?.name ?? t(`hub.${place.view ?? "mine"}`)}
          </span>
          <ChevronDown className="size-3.5" aria-hidden />
        </Button>
      </Dropdown>
    </div>
  );
}

/** The ways to look at the device's files. On a narrow page only their signs stay. */
export function HubSidebar({ place, tags, tagsFailed, tagActions, onPlace, onReloadTags }: HubSidebarProps) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const [isShown, setShown] = useState(true);
  const entry = (view: HubView | undefined, Icon: typeof Folder) => (
    <Item
      key={view ?? "mine"}
      icon={<Icon className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />}
      label={t(`hub.${view ?? "mine"}`)}
      active={place.tag === undefined && place.view === view}
      onClick={() => onPlace({ view })}
    />
  );
  return (
    <nav
      aria-label={t("hub.title")}
      className="flex w-48 shrink-0 flex-col gap-5 overflow-y-auto px-3 py-3 @max-[52rem]/hub:w-15 @max-[36rem]/hub:hidden"
    >
      {GROUPS.map((group, at) => (
        <div key={at}>{group.map(([view, Icon]) => entry(view, Icon))}</div>
      ))}
      <section aria-label={t("tags.title")}>
        <div className="flex h-8 items-center pl-3 @max-[52rem]/hub:justify-center @max-[52rem]/hub:pl-0">
          <button
            type="button"
            aria-expanded={isShown}
            className="min-w-0 flex-1 cursor-pointer truncate text-left text-footnote font-medium text-secondary @max-[52rem]/hub:hidden"
            onClick={() => setShown(!isShown)}
          >
            {t("tags.title")}
          </button>
          <IconTooltipButton
            label={t("tags.create")}
            className="grid size-7 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary"
            onClick={tagActions.create}
          >
            <Plus className="size-4" strokeWidth={1.75} aria-hidden />
          </IconTooltipButton>
        </div>
        {tagsFailed && (
          <Button variant="link" size="sm" className="pl-3" onClick={onReloadTags}>
            {common("retry")}
          </Button>
        )}
        {isShown &&
          tags.map((tag) => (
            <ContextMenu key={tag.id} items={tagActions.menuOf(tag)}>
              <Item
                icon={
                  <span className="grid size-4 shrink-0 place-items-center">
                    <FileTagDot tag={tag} />
                  </span>
                }
                label={tag.name}
                active={place.tag === tag.id}
                onClick={() => onPlace({ tag: tag.id })}
              />
            </ContextMenu>
          ))}
      </section>
      <div>{LAST.map(([view, Icon]) => entry(view, Icon))}</div>
    </nav>
  );
}

type ItemProps = { icon: ReactNode; label: string; active: boolean; onClick: () => void };

const Item = ({ icon, label, active, onClick, ...props }: ItemProps) => (
  <button
    type="button"
    aria-current={active ? "page" : undefined}
    aria-label={label}
    title={label}
    className={cn(
      "flex h-8 w-full cursor-pointer items-center gap-2.5 rounded-control px-3 text-left text-small transition-colors select-none @max-[52rem]/hub:justify-center @max-[52rem]/hub:px-0",
      active ? "bg-fill text-primary" : "text-secondary hover:bg-fill hover:text-primary",
    )}
    onClick={onClick}
    {...props}
  >
    {icon}
    <span className="truncate @max-[52rem]/hub:hidden">{label}</span>
  </button>
);
