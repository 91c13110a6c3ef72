import { useNavigate } from "@tanstack/react-router";
import { CloudOff, LayoutGrid, SearchX } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { titleOf, useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { useOpenGeneratedApp } from "./rail-apps.ts";
import { wakePhaseOf } from "./use-wake-gate.ts";

/** The apps of the device. */
export function AppsPage() {
  const { t } = useTranslation(["common", "apps"]);
  const [query, setQuery] = useState("");
  return (
    <ModuleFrame>
      <DesktopModuleHeader
        start={<h1 className="text-small font-semibold">{t("apps:title")}</h1>}
        end={<SearchField value={query} onValueChange={setQuery} placeholder={t("apps:search")} className="w-44" />}
      />
      <div className="min-h-0 flex-1 overflow-y-auto">
        <AppList query={query.trim().toLocaleLowerCase()} />
      </div>
    </ModuleFrame>
  );
}

const grid = "mx-auto grid max-w-180 grid-cols-1 gap-x-2 px-4 py-5 sm:grid-cols-2";

function AppList({ query }: { query: string }) {
  const { t } = useTranslation(["common", "apps"]);
  const navigate = useNavigate();
  const { apps, status, error, reload } = useNasAppCatalog();
  if (status === "unsupported") {
    return (
      <EmptyState
        className="h-full"
        icon={CloudOff}
        title={t("apps:unsupported")}
        description={t("apps:unsupportedNote")}
      />
    );
  }
  if (status === "error") {
    return (
      <DataUnavailableState className="h-full" availability="failed" message={error} onAction={() => void reload()} />
    );
  }
  if (!apps) return <AppListSkeleton />;
  const all = apps.filter(({ state }) => state !== "recycled");
  if (!all.length) {
    return (
      <EmptyState
        className="h-full"
        icon={LayoutGrid}
        title={t("apps:empty")}
        description={t("apps:emptyNote")}
        action={
          <Button variant="outline" size="sm" onClick={() => void navigate({ to: "/workspace/chat" })}>
            {t("apps:emptyAction")}
          </Button>
        }
      />
    );
  }
  const found = all.filter((app) => `${titleOf(app)} ${app.description}`.toLocaleLowerCase().includes(query));
  if (!found.length) return <EmptyState className="h-full" icon={SearchX} title={t("apps:nothingFound")} />;
  return (
    <ul className={grid}>
      {found.map((app) => (
        <AppTile key={`${app.name} ${app.created_at}`} app={app} />
      ))}
    </ul>
  );
}

const AppListSkeleton = () => (
  <div className={grid}>
    {Array.from({ length: 8 }, (_, at) => (
      <div key={at} className="flex h-20 items-center gap-3.5 px-4">
        <Skeleton className="size-16 rounded-card" />
        <Skeleton className="h-4 w-36" />
      </div>
    ))}
  </div>
);

/** A picture that the user chose, or the sign that the agent gave it. */
export const AppIcon = ({ app }: { app: Pick<DeviceApp, "icon_image" | "icon_emoji"> }) => (
  <span
    aria-hidden
    className="grid size-16 shrink-0 place-items-center overflow-hidden rounded-card border border-line bg-fill text-[28px]"
  >
    {app.icon_image.startsWith("data:image/") ? (
      <img src={app.icon_image} alt="" className="size-full object-cover" />
    ) : (
      app.icon_emoji || <LayoutGrid className="size-6 text-rest" strokeWidth={1.75} />
    )}
  </span>
);

const states = {
  stopped: "apps:state.stopped",
  crashed: "apps:state.crashed",
  broken: "apps:state.broken",
  pending: "apps:state.generating",
  updating: "apps:state.updating",
} as const;

function AppTile({ app }: { app: DeviceApp }) {
  const { t } = useTranslation(["common", "apps"]);
  const open = useOpenGeneratedApp();
  const phase = wakePhaseOf(app);
  const state = phase in states ? t(states[phase as keyof typeof states]) : undefined;
  const isBad = phase === "crashed" || phase === "broken";
  return (
    <li>
      <button
        type="button"
        aria-label={t("apps:open", { name: titleOf(app) })}
        className="flex h-20 w-full cursor-pointer items-center gap-3.5 rounded-card px-4 text-left transition-colors hover:bg-fill"
        onClick={() => open(app.name)}
      >
        <AppIcon app={app} />
        <span className="min-w-0">
          <span className="block truncate text-small font-medium">{titleOf(app)}</span>
          <span className="block truncate text-footnote text-secondary">{app.description}</span>
          {state && (
            <span className={`block truncate text-caption ${isBad ? "text-error" : "text-tertiary"}`}>{state}</span>
          )}
        </span>
      </button>
    </li>
  );
}
