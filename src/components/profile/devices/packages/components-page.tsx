import { GhostButton, InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { languageTag, useTranslation } from "#src/i18n/deviceSettings.ts";
import {
  cancelComponentUpdate,
  checkComponents,
  componentErrorKind,
  type ComponentRecord,
  type ComponentSnapshot,
  startComponentUpdate,
  wordsIn,
} from "#src/services/device-ota/packages.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { formatStorageBytes } from "#src/utils/device-figures/storage.ts";
import { useSettingsSearch } from "../../settings/use-settings-nav.ts";
import { DeviceSubPage } from "../device-sub-page.tsx";
import { NoPackages, PackageCard } from "./package-card.tsx";
import { usePackages } from "./use-packages.ts";

const WORKING = new Set(["downloading", "installing", "updating", "pending"]);
const isWorking = ({ state }: ComponentRecord) => WORKING.has(state);
const of = ({ components }: ComponentSnapshot, id: string) => components.find((one) => one.componentId === id);

/** Parts of a device that not everybody needs. */
export const ComponentsPage = () => <DeviceSubPage>{(client) => <Components client={client} />}</DeviceSubPage>;

function Components({ client }: { client: LocalServerClient }) {
  const { t } = useTranslation("deviceSettings");
  const { componentId: wanted } = useSettingsSearch();
  const { snapshot, failure, ordered, order, retry } = usePackages<ComponentSnapshot>({
    look: (mode) => checkComponents(client, mode),
    accepts: () => true,
    isBusy: ({ components }) => components.some(isWorking),
  });
  if (!snapshot) return <NoPackages failure={failure} onRetry={retry} />;
  const begin = (id: string) =>
    void order({
      id,
      run: () => startComponentUpdate(client, id),
      hasHappened: (before, now) => !now.stale && JSON.stringify(of(before, id)) !== JSON.stringify(of(now, id)),
    });
  const stop = (id: string) =>
    void order({
      id,
      run: () => cancelComponentUpdate(client, id),
      hasHappened: (_, now) => !now.stale && of(now, id)?.canCancel !== true,
    });
  if (snapshot.components.length === 0) return <p className="text-small text-secondary">{t("packages.missing")}</p>;
  const isBusy = snapshot.components.some(isWorking);
  return (
    <InfoPanel>
      <ul>
        {snapshot.components.map((one) => {
          const {
            componentId: id,
            installedVersion,
            targetVersion,
            size,
            totalBytes,
            downloadedBytes,
            errorCode,
          } = one;
          const name = wordsIn(one.displayName, languageTag()) || id;
          const canBegin = one.canInstall || one.canUpdate;
          const action = one.canCancel ? "cancel" : one.canUpdate ? "renew" : canBegin ? "install" : undefined;
          return (
            <PackageCard
              key={id}
              isWanted={id === wanted}
              name={name}
              text={wordsIn(one.description, languageTag())}
              detail={
                isWorking(one)
                  ? t("packages.loading")
                  : one.canUpdate
                    ? t("packages.newer", {
                        from: installedVersion,
                        version: targetVersion,
                        size: formatStorageBytes(size),
                      })
                    : installedVersion
                      ? t("packages.installed", { version: installedVersion })
                      : formatStorageBytes(size)
              }
              error={errorCode ? t(`packages.errors.${componentErrorKind(errorCode)}`) : undefined}
              progress={isWorking(one) ? downloadedBytes / (totalBytes || size || 1) : undefined}
              action={
                action && (
                  <GhostButton
                    ariaLabel={t(`packages.${action}Named`, { name })}
                    busy={ordered === id}
                    disabled={(ordered !== undefined && ordered !== id) || (isBusy && action !== "cancel")}
                    onClick={() => (action === "cancel" ? stop(id) : begin(id))}
                  >
                    {t(`packages.${action}`)}
                  </GhostButton>
                )
              }
            />
          );
        })}
      </ul>
    </InfoPanel>
  );
}
