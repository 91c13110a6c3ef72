import {
  CalendarClock,
  Compass,
  Folder,
  Images,
  LampDesk,
  LayoutGrid,
  type LucideIcon,
  Mic,
  SquarePen,
} from "lucide-react";

/** A place that the rail leads to. */
export type NavEntry = {
  key: string;
  href: string;
  /** All pages below it belong to the place; else those below `href`. */
  within?: string;
  labelKey:
    | "nav.newChat"
    | "nav.meetings"
    | "nav.schedules"
    | "nav.apps"
    | "nav.discover"
    | "nav.photos"
    | "nav.files"
    | "nav.office";
  icon: LucideIcon;
  /** Its page isn't built yet: the entry is shown, and can't be used. */
  underConstruction?: boolean;
};

export const CHAT_NAV: NavEntry = {
  key: "chat",
  href: "/workspace/chat",
  labelKey: "nav.newChat",
  icon: SquarePen,
};

export const PRIMARY_NAV: readonly NavEntry[] = [
  {
    key: "meetings",
    href: "/workspace/meetings",
    labelKey: "nav.meetings",
    icon: Mic,
  },
  {
    key: "schedules",
    href: "/workspace/schedules",
    labelKey: "nav.schedules",
    icon: CalendarClock,
  },
  { key: "artifacts", href: "/workspace/apps", labelKey: "nav.apps", icon: LayoutGrid },
];

export const MORE_NAV: readonly NavEntry[] = [
  { key: "files", href: "/workspace/files/all", within: "/workspace/files", labelKey: "nav.files", icon: Folder },
  { key: "photos", href: "/workspace/photos", labelKey: "nav.photos", icon: Images },
  { key: "discover", href: "/workspace/store", labelKey: "nav.discover", icon: Compass },
  { key: "office", href: "/workspace/agent-office", labelKey: "nav.office", icon: LampDesk },
];

/** Whether `path` is the entry's page or lies below it. */
export const isAt = (path: string, { href, within = href }: Pick<NavEntry, "href" | "within">): boolean =>
  path === within || path.startsWith(`${within}/`);
