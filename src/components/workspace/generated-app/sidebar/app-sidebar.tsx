import { SquarePen } from "lucide-react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Tabs } from "#src/components/ui/tabs.tsx";
import { AppSideDrawer, AppSideDrawerHeader } from "#src/components/workspace/beside/side-drawer.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { AppFiles } from "../details/app-files.tsx";
import { AppTasksPanel } from "../tasks/app-tasks-panel.tsx";
import { AppChat, type Offer } from "./app-chat.tsx";
import type { AppSession } from "./use-app-session.ts";

const WIDTH = { storageKey: STORAGE_KEYS.appChatSidebarWidth, cssVar: "--app-chat-sidebar-width" } as const;
const TABS = ["chat", "details", "tasks"] as const;
export type SidebarTab = (typeof TABS)[number];

type AppSidebarProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  tab: SidebarTab;
  onTabChange: (tab: SidebarTab) => void;
  client: LocalServerClient;
  app: DeviceApp;
  session: AppSession;
  offered: readonly Offer[];
  onOffersTaken: () => void;
  /** The app runs in another version, or may. */
  onChanged: () => void;
};

/** What belongs to an app: its agent, its files and versions, and what it does by itself. */
export function AppSidebar(props: AppSidebarProps) {
  const { open, onOpenChange, tab, onTabChange, client, app, session, offered, onOffersTaken, onChanged } = props;
  const { t } = useTranslation(["common", "apps"]);
  const title = titleOf(app);
  const instance = `${client.deviceSn} ${app.name} ${app.created_at}`;
  return (
    <AppSideDrawer
      open={open}
      onOpenChange={onOpenChange}
      title={t("apps:chatSidebar.titleOf", { name: title })}
      description={t("apps:chatSidebar.description")}
      resizeLabel={t("apps:chatSidebar.resizeHandle")}
      width={WIDTH}
      testId="app-sidebar"
      sheetTestId="app-sidebar"
    >
      <AppSideDrawerHeader onClose={() => onOpenChange(false)} closeLabel={t("apps:chatSidebar.close")}>
        {tab === "chat" && session.status === "ready" && session.rotate && (
          <IconTooltipButton
            label={t("apps:chatSidebar.rotate")}
            data-titlebar-control=""
            className="absolute top-3 left-5 grid size-8 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary"
            onClick={() => void session.rotate?.()}
          >
            <SquarePen aria-hidden className="size-4" strokeWidth={1.75} />
          </IconTooltipButton>
        )}
        <Tabs
          className="border-b-0"
          ariaLabel={t("apps:chatSidebar.titleOf", { name: title })}
          value={tab}
          onChange={(id) => onTabChange(id as SidebarTab)}
          items={TABS.map((id) => ({
            id,
            label: t(`apps:chatSidebar.tab.${id}`),
            buttonProps: { "data-titlebar-control": "" } as object,
          }))}
        />
      </AppSideDrawerHeader>
      <div role="tabpanel" aria-label={t(`apps:chatSidebar.tab.${tab}`)} className="flex min-h-0 flex-1 flex-col">
        {tab === "chat" && (
          <AppChat
            key={instance}
            session={session}
            appName={app.name}
            title={title}
            offered={offered}
            onOffersTaken={onOffersTaken}
          />
        )}
        {tab === "details" && <AppFiles key={instance} client={client} app={app} onChanged={onChanged} />}
        {tab === "tasks" && (
          <AppTasksPanel
            key={instance}
            client={client}
            appName={app.name}
            agentId={session.status === "ready" ? session.agent.id : undefined}
            openChat={() => onTabChange("chat")}
          />
        )}
      </div>
    </AppSideDrawer>
  );
}
