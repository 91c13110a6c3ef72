import {
  Blocks,
  BookOpenText,
  CalendarClock,
  FileText,
  FolderLock,
  LibraryBig,
  type LucideIcon,
  MessageSquare,
  Plug,
  Sparkles,
  UserRound,
} from "lucide-react";
import { settingsPages } from "#src/components/profile/settings/settings-pages.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";

export type AgentConfigKey =
  | "soul"
  | "USER"
  | "MEMORY"
  | "MEMORY_LOG"
  | "SKILLS"
  | "connector-access"
  | "file-auth"
  | "scheduled-tasks"
  | "im-channel"
  | "AGENTS";

type NavItem = { key: AgentConfigKey; icon: LucideIcon; isThere?: () => boolean };

/** The pages of an agent's settings, in their order. Their names stand below "agent:nav". */
export const NAV_ITEMS: readonly NavItem[] = [
  { key: "soul", icon: Sparkles },
  { key: "USER", icon: UserRound },
  { key: "MEMORY", icon: LibraryBig },
  { key: "MEMORY_LOG", icon: BookOpenText },
  { key: "SKILLS", icon: Blocks },
  { key: "connector-access", icon: Plug },
  { key: "file-auth", icon: FolderLock },
  { key: "scheduled-tasks", icon: CalendarClock },
  // It leads to the messengers of all agents in the settings, which only the main window has.
  { key: "im-channel", icon: MessageSquare, isThere: () => settingsPages.im !== undefined && !isDetachedChat() },
  { key: "AGENTS", icon: FileText },
];
