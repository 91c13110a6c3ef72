import { snMatches } from "#shared/device-serial.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { t, uiLocale, useTranslation } from "#src/i18n/deviceSettings.ts";
import { bindingOf, type DeviceBinding, tellingDeviceName } from "#src/services/devices/index.ts";
import { useDeviceInUse } from "#src/stores/connection/index.ts";
import {
  deleteWaitingHere,
  lastNameOf,
  listWaitingHere,
  saveWaitingHere,
  type WaitingHere,
} from "#src/stores/waiting-here/index.ts";

/** "1 recording, 2 texts" */
function waitingInWords({ recordings, texts }: WaitingHere): string {
  const parts = [
    recordings > 0 && t("deviceSettings:notSent.recordings", { count: recordings }),
    texts.length > 0 && t("deviceSettings:notSent.texts", { count: texts.length }),
  ];
  return new Intl.ListFormat(uiLocale(), { type: "unit", style: "short" }).format(
    parts.filter((part) => part !== false),
  );
}

/** Names it in a question about its device, and offers to save it before. */
export function NotSentTo({ waiting }: { waiting: WaitingHere }) {
  const { t } = useTranslation("deviceSettings");
  return (
    <div className="mt-3 flex items-center justify-between gap-4">
      <p>{t("notSent.before", { what: waitingInWords(waiting) })}</p>
      <GhostButton onClick={() => void saveWaiting(waiting)}>{t("name.save")}</GhostButton>
    </div>
  );
}

async function saveWaiting(waiting: WaitingHere): Promise<void> {
  try {
    if (await saveWaitingHere(waiting, t("deviceSettings:notSent.where")))
      notify.success(t("deviceSettings:notSent.saved"));
  } catch (error) {
    console.warn("[devices] what waits for a device couldn't be saved:", error);
    notify.error(t("deviceSettings:notSent.saveFailed"));
  }
}

/** What waits on this computer for devices that aren't in use. One that has left the account will never take it. */
export function NotSent({ devices }: { devices: readonly DeviceBinding[] }) {
  const { t } = useTranslation(["deviceSettings", "common"]);
  const confirm = useConfirm();
  const inUse = useDeviceInUse();
  const { value = [], refresh } = useLoaded("waiting here", listWaitingHere);
  const others = value.filter(({ deviceSn }) => !snMatches(deviceSn, inUse));
  if (others.length === 0) return null;

  const remove = async (waiting: WaitingHere) => {
    const isSure = await confirm({
      title: t("notSent.deleteTitle", { what: waitingInWords(waiting) }),
      description: t("notSent.deleteText"),
      confirmLabel: t("common:delete"),
      tone: "destructive",
    });
    if (!isSure) return;
    await deleteWaitingHere(waiting).catch((error: unknown) => {
      console.warn("[devices] what waits for a device couldn't be deleted:", error);
      notify.error(t("notSent.deleteFailed"));
    });
    await refresh();
  };
  return (
    <InfoPanel title={t("notSent.title")}>
      {others.map((waiting) => {
        const { deviceSn } = waiting;
        const own = bindingOf(devices, deviceSn);
        const name = (own && tellingDeviceName(own, devices)) ?? lastNameOf(deviceSn);
        return (
          <ProfileSettingRow
            key={deviceSn}
            label={<bdi>{name}</bdi>}
            description={waitingInWords(waiting)}
            status={!own && t("notSent.removed")}
            control={
              !own && (
                <>
                  <GhostButton
                    ariaLabel={t("notSent.saveNamed", { device: name })}
                    onClick={() => void saveWaiting(waiting)}
                  >
                    {t("name.save")}
                  </GhostButton>
                  <GhostButton
                    className="text-error"
                    ariaLabel={t("notSent.deleteNamed", { device: name })}
                    onClick={() => void remove(waiting)}
                  >
                    {t("common:delete")}
                  </GhostButton>
                </>
              )
            }
          />
        );
      })}
    </InfoPanel>
  );
}
