import { Button } from "#src/components/ui/button.tsx";
import { useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { GhostButton, InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { languageTag, useTranslation } from "#src/i18n/deviceSettings.ts";
import {
  type AIModelRecord,
  type AIModelSnapshot,
  type AIModelUpdate,
  checkAIModels,
  shouldAcceptAIModelUpdateSnapshot,
  startAIModelUpdate,
  wordsIn,
} from "#src/services/device-ota/packages.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { formatStorageBytes } from "#src/utils/device-figures/storage.ts";
import { useSettingsNav } from "../../settings/use-settings-nav.ts";
import { DeviceSubPage, useDeviceOfPage } from "../device-sub-page.tsx";
import { NoPackages, PackageCard } from "./package-card.tsx";
import { usePackages } from "./use-packages.ts";

const canRenew = ({ canDownload, canInstall, removed, status }: AIModelRecord) =>
  !removed && status !== "coming_soon" && (canDownload || canInstall);
/** The last update ended without them. */
const hasFailed = ({ state, busy, targetModelIds: ids }: AIModelUpdate, id?: string) =>
  state === "failed" && !busy && (id === undefined || ids.length === 0 || ids.includes(id));
const fingerprint = (model: AIModelRecord | undefined) =>
  model ? [model.status, model.currentVersion, model.downloadedBytes].join() : "missing";

/** What differs once the device has begun: its operation, or one of the models that were asked for. */
const hasBegun = (ids: readonly string[]) => (before: AIModelSnapshot, now: AIModelSnapshot) =>
  JSON.stringify(before.update) !== JSON.stringify(now.update) ||
  ids.some(
    (id) =>
      fingerprint(before.models.find((one) => one.id === id)) !== fingerprint(now.models.find((one) => one.id === id)),
  );

/** The models that a device thinks with. */
export function AIModelsPage() {
  const { t } = useTranslation("deviceSettings");
  const { back } = useSettingsNav();
  const { deviceSn: deviceId } = useDeviceOfPage();
  useSettingsPageHeader(t("page.links.device-ai-models"), () => back("device", { deviceId }));
  return <DeviceSubPage>{(client) => <Models client={client} />}</DeviceSubPage>;
}

function Models({ client }: { client: LocalServerClient }) {
  const { t } = useTranslation("deviceSettings");
  const { snapshot, failure, ordered, order, retry } = usePackages<AIModelSnapshot>({
    look: (mode) => checkAIModels(client, mode),
    accepts: (shown, incoming) => shouldAcceptAIModelUpdateSnapshot(shown.update, incoming.update),
    isBusy: ({ update }) => update.busy,
  });
  if (!snapshot) return <NoPackages failure={failure} onRetry={retry} />;
  const { update, models } = snapshot;
  const renewable = models.filter(canRenew);
  const renew = (ids: readonly string[]) =>
    void order({
      id: ids[0] ?? "all",
      run: () => startAIModelUpdate(client, ids),
      hasHappened: hasBegun(ids.length ? ids : renewable.map(({ id }) => id)),
    });
  const isBlocked = update.busy || ordered !== undefined;
  if (models.length === 0)
    return snapshot.updateAvailable === null ? (
      <p className="text-small text-secondary">{t("packages.missing")}</p>
    ) : (
      <AllModels snapshot={snapshot} isOrdered={ordered !== undefined} onRenew={() => renew([])} />
    );
  return (
    <>
      {renewable.length > 1 && (
        <Button className="self-start" disabled={isBlocked} busy={ordered === "all"} onClick={() => renew([])}>
          {t("packages.renewAll")}
        </Button>
      )}
      <InfoPanel>
        <ul>
          {models
            .filter(({ removed }) => !removed)
            .map((model) => {
              const { id, name, releaseNotes, version, currentVersion, size, totalBytes, downloadedBytes, status } =
                model;
              const isLoading =
                update.busy &&
                (update.targetModelIds.length === 0 || update.targetModelIds.includes(id)) &&
                status !== "installed";
              const label = wordsIn(name, languageTag()) || id;
              const isOld = canRenew(model) && currentVersion !== version;
              return (
                <PackageCard
                  key={id}
                  name={label}
                  text={wordsIn(releaseNotes, languageTag())}
                  detail={
                    isLoading
                      ? t("packages.loading")
                      : isOld
                        ? t("packages.newer", { from: currentVersion || "–", version, size: formatStorageBytes(size) })
                        : t("packages.installed", { version: currentVersion || version })
                  }
                  error={isOld && hasFailed(update, id) ? t("packages.errors.generic") : undefined}
                  progress={isLoading ? downloadedBytes / (totalBytes || size || 1) : undefined}
                  action={
                    isOld && !isLoading ? (
                      <GhostButton
                        ariaLabel={t("packages.renewNamed", { name: label })}
                        disabled={isBlocked && ordered !== id}
                        busy={ordered === id}
                        onClick={() => renew([id])}
                      >
                        {t("packages.renew")}
                      </GhostButton>
                    ) : undefined
                  }
                />
              );
            })}
        </ul>
      </InfoPanel>
    </>
  );
}

type AllModelsProps = { snapshot: AIModelSnapshot; isOrdered: boolean; onRenew: () => void };

/** Some devices tell of their models only as a whole. */
function AllModels({ snapshot, isOrdered, onRenew }: AllModelsProps) {
  const { t } = useTranslation("deviceSettings");
  const { update, updateAvailable, version, currentVersion, releaseNotes } = snapshot;
  const isOld = updateAvailable === true && !update.busy;
  return (
    <InfoPanel>
      <ul>
        <PackageCard
          name={t("page.links.device-ai-models")}
          text={wordsIn(releaseNotes, languageTag())}
          detail={
            update.busy
              ? t("packages.loading")
              : isOld
                ? t("firmware.mark", { version })
                : t("packages.installed", { version: currentVersion || version })
          }
          error={isOld && hasFailed(update) ? t("packages.errors.generic") : undefined}
          progress={update.busy ? (update.percent ?? 0) / 100 : undefined}
          action={
            isOld && (
              <GhostButton busy={isOrdered} onClick={onRenew}>
                {t("packages.renew")}
              </GhostButton>
            )
          }
        />
      </ul>
    </InfoPanel>
  );
}
