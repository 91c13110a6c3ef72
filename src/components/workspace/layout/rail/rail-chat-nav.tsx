import { useLocation } from "@tanstack/react-router";
import { useTranslation } from "#src/i18n/index.ts";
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
  return (
    <nav aria-label={label}>
      <PrimaryNavButton
        item={CHAT_NAV}
        expanded={expanded}
        active={active}
        label={label}
        underConstructionLabel={t("workspaceV2.underConstruction")}
        onClick={() => void openBlankChat()}
      />
    </nav>
  );
}
