import { Compass, SearchX } from "lucide-react";
import { useNavigate, useSearch } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Tabs } from "#src/components/ui/tabs.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleSearch } from "#src/components/ui/window/module-search.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useTranslation } from "#src/i18n/community.ts";
import { useCommunityCatalog } from "#src/stores/community/catalogue.ts";
import { showSiteRemixComingSoon } from "./remix.ts";
import { AgentTemplateCard, StoreTemplateSkeleton, TEMPLATE_GRID } from "./template-card.tsx";
import { StoreDetailModal } from "./template-detail.tsx";

const TABS = ["site", "agent"] as const;
const FORMS = { site: "site", agent: "standard" } as const;
const TYPING_MS = 250;

/** Templates that others share: sites, and agents. */
export function StoreRoute() {
  const { t } = useTranslation(["community", "common"]);
  const navigate = useNavigate();
  const { tab = "site", post } = useSearch({ strict: false });
  const { items, loading, error, listQueryKey, loadList } = useCommunityCatalog();
  const [now] = useState(() => Date.now());
  const [query, setQuery] = useState("");
  const [asked, setAsked] = useState("");
  useEffect(() => {
    const timer = setTimeout(() => setAsked(query.trim()), query ? TYPING_MS : 0);
    return () => clearTimeout(timer);
  }, [query]);
  const wanted = { agent_form: FORMS[tab], ...(asked && { q: asked }) };
  const load = (force = false) => loadList(wanted, { force });
  useEffect(() => {
    void loadList({ agent_form: FORMS[tab], ...(asked && { q: asked }) });
  }, [loadList, tab, asked]);

  // The card that was opened stays known while its dialog closes.
  const [opened, setOpened] = useState(post);
  if (post && post !== opened) setOpened(post);
  const isFirst = listQueryKey === "" && !error;
  return (
    <ModuleFrame>
      <DesktopModuleHeader
        start={<h1 className="truncate text-small font-semibold">{t("common:nav.discover")}</h1>}
        end={
          <ModuleSearch
            value={query}
            placeholder={t("community:site.search")}
            ariaLabel={t("community:site.searchLabel")}
            onValueChange={setQuery}
          />
        }
      />
      <div className="min-h-0 flex-1 scroll-body pt-7 pb-10 max-sm:px-4">
        <h2 className="text-page font-semibold">{t("community:site.title")}</h2>
        <p className="mt-1 mb-3 text-small text-secondary">{t("community:site.lead")}</p>
        <Tabs
          ariaLabel={t("community:site.kinds")}
          value={tab}
          items={TABS.map((id) => ({ id, label: t(`community:site.tabs.${id}`) }))}
          onChange={(id) => void navigate({ to: "/workspace/store", search: { tab: id as typeof tab }, replace: true })}
        />
        {items.length > 0 ? (
          <div className={TEMPLATE_GRID} data-focus-home="article button">
            {items.map((template) => (
              <AgentTemplateCard
                key={template.package_id}
                template={template}
                now={now}
                onClick={() => void navigate({ to: "/workspace/store", search: { tab, post: template.package_id } })}
                onQuickAdd={showSiteRemixComingSoon}
              />
            ))}
          </div>
        ) : loading || isFirst ? (
          <StoreTemplateSkeleton />
        ) : error ? (
          <DataUnavailableState availability="error" message={error} onAction={() => void load(true)} />
        ) : (
          <EmptyState
            icon={asked ? SearchX : Compass}
            title={t(asked ? "community:site.notFound" : "community:site.none")}
          />
        )}
      </div>
      {opened && (
        <StoreDetailModal
          open={post !== undefined}
          id={opened}
          fallbackTemplate={items.find(({ package_id }) => package_id === opened)}
          onClose={() => void navigate({ to: "/workspace/store", search: { tab }, replace: true })}
        />
      )}
    </ModuleFrame>
  );
}
