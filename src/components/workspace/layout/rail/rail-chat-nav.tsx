import { useLocation } from "@tanstack/react-router";
import { useTranslation } from "#src/i18n/index.ts";
import { formatBinding, useShortcutStore } from "#src/stores/shortcuts/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useNewChat } from "../handoffs/use-new-chat.ts";
import { CHAT_NAV, isAt } from "./nav-entries.ts";
import { PrimaryNavButton } from "./primary-nav-button.tsx";

/** The way to a new chat, always in view. */
export function RailChatNav({ expanded }: { expanded: boolean }) {
  const { t } = useTranslation();
  const { openBlankChat } = useNewChat();
  const active = useLocation({
    select: ({ pathname, search }) =>
      isAt(pathname, CHAT_NAV) && (pathname === CHAT_NAV.href || !("conversationId" in search)),
  });
  const label = t(CHAT_NAV.labelKey);
  const binding = useShortcutStore(({ getBinding }) => getBinding("new-session"));
  return (
    <nav aria-label={label}>
      <PrimaryNavButton
        item={CHAT_NAV}
        expanded={expanded}
        active={active}
        label={label}
        underConstructionLabel={t("workspaceV2.underConstruction")}
        trailing={
          desktop() &&
          binding && (
            <kbd className="hidden font-sans text-caption text-tertiary group-hover/nav:inline">
              {formatBinding(binding).join(" ")}
            </kbd>
          )
        }
        onClick={() => void openBlankChat()}
      />
    </nav>
  );
}
