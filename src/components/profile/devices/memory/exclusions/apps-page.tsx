import { useRef, useState } from "react";
import { normalizeApp } from "#shared/memory/exclusions.ts";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { searchFor } from "#src/utils/search-words.ts";
import { MemoryAppLabel } from "../app-label.tsx";
import { useAppNames } from "../use-app-names.ts";
import { LeftOut } from "./left-out.tsx";
import { appName, useExclusions } from "./use-exclusions.ts";

const MOST_SHOWN = 100;

/** Programs of which nothing is ever noted, and those of this computer to choose from. */
export function ExcludedAppsPage() {
  const { t } = useTranslation("memory");
  const { lists, hasFailed, retry, add, remove, switchGroup } = useExclusions();
  const shownName = useAppNames();
  if (hasFailed) return <DataUnavailableState availability="error" onAction={retry} />;
  if (!lists) return <SkeletonText lines={4} />;
  return (
    <SubViewLayout>
      <LeftOut
        title={t("exclusions.appsOn")}
        text={t("exclusions.appsOnText")}
        isOn={lists.processesEnabled}
        onSwitch={(isOn) => void switchGroup("process", isOn)}
        items={lists.processes.map((name) => ({
          value: name,
          label: <MemoryAppLabel name={name} />,
          removeLabel: t("exclusions.remove", { app: shownName(name) }),
        }))}
        onRemove={(name) => void remove("process", name)}
        always={{ label: t("exclusions.alwaysApps"), names: lists.forcedProcesses.map(appName) }}
      />
      <OtherApps leftOut={lists.processes} onAdd={(name) => void add("process", name)} />
    </SubViewLayout>
  );
}

function OtherApps({ leftOut, onAdd }: { leftOut: readonly string[]; onAdd: (name: string) => void }) {
  const { t } = useTranslation("memory");
  const owner = usePortableMemoryStore(({ snapshot }) => snapshot?.accountId);
  const [wanted, setWanted] = useState("");
  const {
    value: apps,
    hasFailed,
    retry,
  } = useLoaded(`programs seen by the memory of ${owner}`, async () =>
    owner === undefined ? [] : ((await desktop()?.portableMemory?.listAppCatalog?.(owner)) ?? []),
  );
  const search = useRef<HTMLInputElement>(null);
  const add = (name: string) => {
    // The pressed button goes with its row.
    search.current?.focus();
    onAdd(name);
  };
  const fits = searchFor(wanted);
  const found = apps?.filter(
    ({ name, displayName = "" }) => !leftOut.includes(normalizeApp(name)) && fits(name, displayName),
  );
  return (
    <section className="flex flex-col gap-2">
      <h3 className="text-footnote font-medium text-tertiary">{t("exclusions.other")}</h3>
      <SearchField inputRef={search} value={wanted} placeholder={t("exclusions.search")} onValueChange={setWanted} />
      {hasFailed ? (
        <DataUnavailableState availability="error" onAction={retry} />
      ) : (
        !found && <SkeletonText lines={4} />
      )}
      {found?.length === 0 && (
        <p className="py-2 text-footnote text-secondary">
          {t(wanted.trim() ? "exclusions.none" : "exclusions.noApps")}
        </p>
      )}
      {found && found.length > 0 && (
        <InfoPanel className="mt-1">
          {found.slice(0, MOST_SHOWN).map(({ name, displayName = appName(name) }) => (
            <ProfileSettingRow
              key={name}
              compact
              label={<MemoryAppLabel name={name} displayName={displayName} />}
              actionLabel={t("exclusions.add")}
              actionAriaLabel={t("exclusions.addApp", { app: displayName })}
              onAction={() => add(name)}
            />
          ))}
        </InfoPanel>
      )}
    </section>
  );
}
