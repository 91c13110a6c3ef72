import { useNavigate } from "@tanstack/react-router";
import { Hammer, PanelRight } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { Tabs, useTabs } from "#src/components/ui/tabs.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { AppSideDrawer, AppSideDrawerHeader } from "#src/components/workspace/beside/side-drawer.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import { prepareAppFrameURL } from "#src/services/apps/frame-address.ts";
import { primeSourceGateway } from "#src/services/apps/source-gateway.ts";
import { buildAppCreationContext } from "#src/utils/chat/context.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { getCurrentLocalServerClient, useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { findLiveApp, madeAtOf, titleOf, useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { GeneratedAppFrame } from "../app-frame.tsx";
import { AppTitleBar } from "../app-title-bar.tsx";
import { SessionChat } from "../chat/session-chat.tsx";
import { useAppSessionTurnReload } from "../chat/use-turn-reload.ts";
import { useOpenGeneratedApp } from "../rail-apps.ts";
import { AppFiles } from "../details/app-files.tsx";
import { AppTasksPanel } from "../tasks/app-tasks-panel.tsx";
import { CreationHero } from "./creation-hero.tsx";
import { rememberCreation, reportSiteCreateSuccess } from "./creation-sessions.ts";
import { useCreationApp } from "./use-creation-app.ts";

const WIDTH = { storageKey: STORAGE_KEYS.appChatSidebarWidth, cssVar: "--app-chat-sidebar-width" } as const;

type CreationPageProps = {
  /** The conversation in which the app is made; none before it has begun. */
  session: { agentId: string; id: string } | undefined;
};

/** A new app, from the first wish to its first look. */
export function CreationPage({ session }: CreationPageProps) {
  const { t } = useTranslation(["common", "apps"]);
  const navigate = useNavigate();
  const back = () => void navigate({ to: "/workspace/apps" });
  if (session) return <CreationOf key={session.id} {...session} onBack={back} />;
  return (
    <ModuleFrame>
      <AppTitleBar title={t("apps:newApp")} onBack={back} backLabel={t("apps:page.back")} />
      <CreationHero
        onStarted={(agent, id) => {
          rememberCreation(id);
          void navigate({ to: "/workspace/apps", search: { create: id, agent }, replace: true });
        }}
      />
    </ModuleFrame>
  );
}

/** The app as far as it is, and beside it the conversation in which it is made. */
function CreationOf({ agentId, id, onBack }: { agentId: string; id: string; onBack: () => void }) {
  const { t } = useTranslation(["common", "apps"]);
  const [isOpen, setOpen] = useState(true);
  const tabs = useTabs("chat");
  const client = useStandingLocalServerClient();
  const open = useOpenGeneratedApp();
  const agent = useWorkspaceStore(({ agents }) => agents.find((one) => one.id === agentId));
  const { apps, reload } = useNasAppCatalog();
  const declared = useCreationApp(id);
  const app = declared && findLiveApp(apps, declared.name);
  const turns = useAppSessionTurnReload(id);
  const title = app ? titleOf(app) : (declared?.display_name ?? t("apps:newApp"));
  useEffect(() => {
    if (app) reportSiteCreateSuccess(id, app);
  }, [id, app]);
  const version = app?.current_version_id;
  return (
    <div className="relative flex h-full">
      <ModuleFrame>
        <AppTitleBar
          title={title}
          onBack={onBack}
          backLabel={t("apps:page.back")}
          end={
            <>
              {app && (
                <Button variant="outline" size="toolbar" data-titlebar-control="" onClick={() => open(app.name)}>
                  {t("apps:menu.open")}
                </Button>
              )}
              {!isOpen && (
                <Button
                  variant="ghost"
                  size="toolbar-icon"
                  aria-label={t("apps:chatSidebar.open")}
                  data-titlebar-control=""
                  onClick={() => setOpen(true)}
                >
                  <PanelRight className="size-4 rtl:-scale-x-100" strokeWidth={1.75} aria-hidden />
                </Button>
              )}
            </>
          }
        />
        <div className="min-h-0 flex-1">
          {app ? (
            <GeneratedAppFrame
              // A question that changed nothing doesn't load the app again.
              key={`${app.name} ${version}`}
              title={title}
              reloadToken={version ? 0 : turns}
              prepareSrc={async (frameName) => {
                const client = getCurrentLocalServerClient();
                if (!client) throw new Error("the device isn't connected");
                if (app.source_gateway_read) await primeSourceGateway(client, app);
                return prepareAppFrameURL(client, app.name, "http", frameName, madeAtOf(app));
              }}
            />
          ) : (
            <Making sessionId={id} />
          )}
        </div>
      </ModuleFrame>
      <AppSideDrawer
        open={isOpen}
        onOpenChange={setOpen}
        title={t("apps:chatSidebar.title")}
        description={t("apps:chatSidebar.description")}
        resizeLabel={t("apps:chatSidebar.resizeHandle")}
        width={WIDTH}
        testId="app-creation-column"
        sheetTestId="app-creation-drawer"
      >
        <AppSideDrawerHeader onClose={() => setOpen(false)} closeLabel={t("apps:chatSidebar.close")}>
          {app ? (
            <Tabs
              {...tabs}
              className="border-b-0"
              ariaLabel={t("apps:chatSidebar.titleOf", { name: title })}
              items={(["chat", "details", "tasks"] as const).map((tab) => ({
                id: tab,
                label: t(`apps:chatSidebar.tab.${tab}`),
                buttonProps: { "data-titlebar-control": "" } as object,
              }))}
            />
          ) : (
            <h2 className="truncate text-small font-semibold">{agent?.name ?? t("apps:chatSidebar.title")}</h2>
          )}
        </AppSideDrawerHeader>
        {app && client && tabs.value === "details" && (
          <AppFiles client={client} app={app} onChanged={() => void reload()} />
        )}
        {app && client && tabs.value === "tasks" && (
          <AppTasksPanel client={client} appName={app.name} agentId={agentId} openChat={() => tabs.onChange("chat")} />
        )}
        {agent && !(app && tabs.value !== "chat") && (
          <SessionChat agent={agent} conversationId={id} entryId="app_creation" context={[buildAppCreationContext()]} />
        )}
      </AppSideDrawer>
    </div>
  );
}

function Making({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation(["common", "apps"]);
  const isWorking = useChatStore(({ turnIdBySession }) => turnIdBySession.has(sessionId));
  if (!isWorking) {
    return (
      <EmptyState
        className="h-full"
        icon={Hammer}
        title={t("apps:create.waiting")}
        description={t("apps:create.waitingNote")}
      />
    );
  }
  return (
    <div role="status" className="flex h-full flex-col items-center justify-center gap-4 text-footnote text-secondary">
      <Mark state="working" size={30} />
      {t("apps:create.working")}
    </div>
  );
}
