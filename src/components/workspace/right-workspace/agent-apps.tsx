import { AppWindow } from "lucide-react";
import { useTranslation } from "#src/i18n/index.ts";
import { type GeneratedApp, useGeneratedApps, useOpenGeneratedApp } from "../generated-app/rail-apps.ts";
import { openableAppsForAgent } from "./openable-apps.ts";

type AssociatedAppLauncherEntryProps = { app: GeneratedApp; onOpen: (name: string) => void };

export const AssociatedAppLauncherEntry = ({ app, onOpen }: AssociatedAppLauncherEntryProps) => (
  <button
    type="button"
    data-associated-app-entry={app.name}
    className="flex h-9 w-full cursor-pointer items-center gap-3 rounded-control px-2 text-left text-small hover:bg-fill/60"
    onClick={() => onOpen(app.name)}
  >
    <AppWindow className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
    <span className="truncate">{app.display_name}</span>
  </button>
);

/** The apps that an agent has made and that run on the device. */
export function AgentApps({ agentId }: { agentId: string }) {
  const { t } = useTranslation();
  const open = useOpenGeneratedApp();
  const apps = openableAppsForAgent(useGeneratedApps(), agentId);
  if (apps.length === 0) return null;
  return (
    <section aria-label={t("nav.apps")} className="px-2 pt-3">
      {apps.map((app) => (
        <AssociatedAppLauncherEntry key={app.name} app={app} onOpen={open} />
      ))}
    </section>
  );
}
