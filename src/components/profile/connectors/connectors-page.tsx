import { Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { SettingsHeaderActions, useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { InfoPanel, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Tabs } from "#src/components/ui/tabs.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import "#src/i18n/profile.ts";
import { askForAccountScan } from "#src/services/connectors/cloud-api.ts";
import type { CustomKind } from "#src/services/connectors/custom/records.ts";
import type { ConnectorProvider } from "#src/services/connectors/index.ts";
import { isDeviceLocal } from "#src/services/connectors/policies/chat-rows.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { loadConnectorCatalogue, useConnectorCatalogue } from "#src/stores/connectors/catalogue.ts";
import { forgetFailures } from "#src/stores/connectors/connecting.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useSettingsNav, useSettingsSearch } from "../settings/use-settings-nav.ts";
import { AccountRows } from "./account-rows.tsx";
import { AtHomePage } from "./at-home/at-home-page.tsx";
import { GuideNotice } from "./guide-notice.tsx";
import { MoreServices } from "./more-services.tsx";
import { OwnConnectionPage, type OwnTarget } from "./own/connection-page.tsx";
import { OwnConnections } from "./own/own-connections.tsx";
import { ServiceDetail } from "./service-detail.tsx";
import { type AccountUsage, useConnectorAccountUsage } from "./use-account-usage.ts";
import { useServicePages } from "./use-service-pages.ts";
import { useServiceTarget } from "./use-service-target.ts";

const NEW_KINDS = ["custom_mcp", "custom_api"] as const;

/** Every service that the cloud can connect, the user's accounts there, and what this device's agents may use. */
export function ConnectorsPage() {
  const catalogue = useConnectorCatalogue();
  // The device has a switch for each, also for one that has just come.
  const accountIds = catalogue?.data?.flatMap(({ connections }) => connections.map(({ id }) => id)).join(" ") ?? "";
  const usage = useConnectorAccountUsage(accountIds);
  const { connectorProvider: named = "", connectorSource, cameraId, cameraEventId } = useSettingsSearch();
  const [own, setOwn] = useState(() => ownTargetOf(named));
  const { target, account, isNamed, show } = useServiceTarget(catalogue?.data, setOwn);
  const [query, setQuery] = useState("");
  // They stay while a service is open, so that the user comes back to the same place.
  const pages = useServicePages(query);
  const [from, setFrom] = useState<string>();
  const [tab, setTab] = useState<ConnectionsTab>(
    connectorSource === "hardware_setup" || cameraId ? "home" : "services",
  );
  // A notice may lead here while the page is open already.
  const event = cameraId && `${cameraId} ${cameraEventId}`;
  const [led, setLed] = useState(event);
  if (led !== event) {
    setLed(event);
    if (event) setTab("home");
  }
  useEffect(() => forgetFailures, []);
  useEffect(() => void askForAccountScan().catch(() => {}), []);
  const { gotoSection } = useSettingsNav();
  const isOnDevice = target !== undefined && isDeviceLocal(target);
  // It has no account in the cloud, but a page of its own, wherever one comes from.
  useEffect(() => {
    if (isOnDevice) gotoSection("connector-obsidian", {}, { replace: true });
  }, [isOnDevice, gotoSection]);
  if (isOnDevice) return <SkeletonText className="pt-3" />;
  if (target) {
    const goBack = () => {
      setFrom(account ?? target.id);
      show({});
    };
    return <ServiceDetail provider={target} focusedAccount={account} usage={usage} onBack={goBack} />;
  }
  if (own) {
    const goBack = () => {
      setTab("own");
      setFrom(own.id);
      setOwn(undefined);
    };
    return <OwnConnectionPage key={JSON.stringify(own)} target={own} onBack={goBack} />;
  }
  if (tab === "home") return <AtHomePage tabs={<ConnectionTabs tab={tab} onTab={setTab} />} />;
  if (isNamed && !catalogue?.data && !catalogue?.error) return <SkeletonText className="pt-3" />;
  return (
    <>
      <ServiceTools isOwn={tab === "own"} pages={pages} query={query} onQuery={setQuery} onNew={setOwn} />
      <ServiceList
        catalogue={catalogue}
        pages={pages}
        usage={usage}
        query={query}
        from={from}
        tab={tab}
        onTab={setTab}
        onOpen={show}
        onOpenOwn={setOwn}
      />
    </>
  );
}

/** A chat may lead to a connection of the user's own, too. */
function ownTargetOf(named: string): OwnTarget | undefined {
  const [, kind, id] = /^(custom_api|custom_mcp):(.+)$/.exec(named) ?? [];
  return kind && id ? { kind: kind as CustomKind, id } : undefined;
}

type ConnectionsTab = "services" | "home" | "own";

type ConnectionTabsProps = { tab: ConnectionsTab; onTab: (tab: ConnectionsTab) => void };

function ConnectionTabs({ tab, onTab }: ConnectionTabsProps) {
  const { t } = useTranslation(["connections", "profile"]);
  return (
    <Tabs
      ariaLabel={t("profile:nav.connectors")}
      className="mb-5"
      value={tab}
      onChange={(next) => onTab(next as ConnectionsTab)}
      items={[
        { id: "services", label: t("own.services") },
        { id: "home", label: t("atHome.title") },
        { id: "own", label: t("own.tab") },
      ]}
    />
  );
}

type ServiceToolsProps = {
  isOwn: boolean;
  pages: ReturnType<typeof useServicePages>;
  query: string;
  onQuery: (query: string) => void;
  onNew: (target: OwnTarget) => void;
};

/** The search and what can be added, beside the page's title. */
function ServiceTools({ isOwn, pages, query, onQuery, onNew }: ServiceToolsProps) {
  const { t } = useTranslation(["connections", "profile"]);
  const [total, setTotal] = useState<number>();
  if (!query && pages.total !== undefined && pages.total !== total) setTotal(pages.total);
  const label = t(isOwn ? "own.search" : "services.search");
  useSettingsPageHeader(t("profile:nav.connectors"));
  return (
    <SettingsHeaderActions>
      <div className="flex items-center gap-2">
        <SearchField
          value={query}
          placeholder={!isOwn && total ? t("services.searchAll", { count: total }) : label}
          ariaLabel={label}
          className="w-56 max-md:w-24"
          onValueChange={onQuery}
        />
        <Dropdown
          placement="bottomRight"
          items={NEW_KINDS.map((kind) => ({ key: kind, label: t(`own.new.${kind}`) }))}
          onSelect={(kind) => onNew({ kind: kind as CustomKind })}
        >
          <Button variant="outline" size="sm">
            <Plus aria-hidden className="size-3.5" />
            <span className="max-md:sr-only">{t("own.add")}</span>
          </Button>
        </Dropdown>
      </div>
    </SettingsHeaderActions>
  );
}

type ServiceListProps = {
  catalogue: ReturnType<typeof useConnectorCatalogue>;
  usage: AccountUsage;
  pages: ReturnType<typeof useServicePages>;
  query: string;
  /** The row from which the user had left. */
  from: string | undefined;
  tab: ConnectionsTab;
  onTab: (tab: ConnectionsTab) => void;
  onOpen: ReturnType<typeof useServiceTarget>["show"];
  onOpenOwn: (target: OwnTarget) => void;
};

function ServiceList(props: ServiceListProps) {
  const { catalogue, pages, usage, query, from, tab, onTab, onOpen, onOpenOwn } = props;
  const { t } = useTranslation(["connections", "profile"]);
  const { gotoSection } = useSettingsNav();
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!from) return;
    const name = CSS.escape(from);
    list.current?.querySelector<HTMLElement>(`[data-service="${name}"], [data-own-connection="${name}"]`)?.focus();
  }, [from]);
  const deviceName = deviceNameOf(useConnectionStore(({ targetSn }) => targetSn));
  const services = catalogue?.data;
  const withAccounts = services?.filter(({ connections }) => connections.length > 0);
  const open = (provider: ConnectorProvider, connection?: string) => {
    if (isDeviceLocal(provider)) gotoSection("connector-obsidian");
    else onOpen({ provider: provider.id, connection });
  };
  const tabs = <ConnectionTabs tab={tab} onTab={onTab} />;
  if (tab === "own") {
    return (
      <SubViewLayout>
        <div ref={list}>
          {tabs}
          <OwnConnections query={query} onOpen={onOpenOwn} />
        </div>
      </SubViewLayout>
    );
  }
  if (!query && !services && catalogue?.error && pages.hasFailed) {
    const retry = () => {
      void loadConnectorCatalogue();
      pages.retry();
    };
    return (
      <SubViewLayout>
        {tabs}
        <DataUnavailableState availability="error" onAction={retry} />
      </SubViewLayout>
    );
  }
  return (
    <SubViewLayout>
      <div ref={list}>
        {tabs}
        {!query && pages.guides && <GuideNotice release={pages.guides} />}
        {!query &&
          (withAccounts?.length ? (
            <AccountRows services={withAccounts} deviceName={deviceName} usage={usage} onOpen={open} />
          ) : (
            !services &&
            (catalogue?.error ? (
              <DataUnavailableState availability="error" onAction={() => void loadConnectorCatalogue()} />
            ) : (
              <SkeletonText lines={4} />
            ))
          ))}
        {!query && desktop()?.aiHosts && (
          <InfoPanel title={t("profile:agentTools.onThisComputer")} className="not-first:mt-7">
            {desktop()?.pcFileHost && (
              <SettingsNavigationRow
                label={t("profile:thisComputer.rights")}
                onClick={() => gotoSection("this-computer")}
              />
            )}
            <SettingsNavigationRow label={t("profile:agentTools.title")} onClick={() => gotoSection("coding-agents")} />
          </InfoPanel>
        )}
        <MoreServices
          pages={pages}
          withAccounts={withAccounts}
          isWaiting={!services && !catalogue?.error}
          isSearch={query !== ""}
          onOpen={open}
        />
      </div>
    </SubViewLayout>
  );
}
