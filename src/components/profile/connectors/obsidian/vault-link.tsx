import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/obsidian.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { canConnectObsidian } from "#src/stores/connectors/notes-on-device.ts";
import { connectObsidian, disconnectObsidian, linkKey, useObsidianLinks } from "#src/stores/obsidian.ts";
import { desktop } from "#src/utils/desktop.ts";

/** What this computer's vault has to do with the device. */
export const useVaultState = (sn: string) =>
  useLoaded(`vault of ${sn}`, async () => (await desktop()?.obsidian?.getState?.(sn)) ?? null);

type Props = {
  client: LocalServerClient;
  device: string;
  /** Reads along from the first click on. */
  mainAgent: string | undefined;
  /** Those that open the device's folder. */
  passwordIds: readonly (string | number)[];
  /** Whether the device lets programs into that folder at all. */
  isOn: boolean;
  onChanged: () => Promise<unknown>;
};

/** One click connects the vault on this computer. */
export function VaultLink({ client, device, mainAgent, passwordIds, isOn, onChanged }: Props) {
  const { t } = useTranslation("obsidian");
  const { value: vault, refresh } = useVaultState(client.deviceSn);
  const { trouble, note, isConnecting = false } = useObsidianLinks((links) => links[linkKey(client.deviceSn)]) ?? {};
  const [isLeaving, setLeaving] = useState(false);
  if (!canConnectObsidian()) return <p className="text-small text-secondary">{t("link.elsewhere")}</p>;
  const isLinked = passwordIds.includes(vault?.credentialId ?? "");
  const isWaiting = isConnecting || vault?.isConnecting === true;
  const after = async (work: Promise<unknown>) => {
    await work;
    await Promise.all([refresh(), onChanged()]);
  };
  const leave = async () => {
    setLeaving(true);
    if (!(await disconnectObsidian(client))) notify.error(t("link.notDisconnected"));
    setLeaving(false);
  };
  const state = isWaiting
    ? t("link.waiting")
    : t(!isLinked ? "link.text" : isOn ? "link.linked" : "link.off", { device, switch: t("folder.on") });
  return (
    <section className="flex flex-col items-start gap-3">
      <div className="text-small">
        <h2 className="font-semibold">{t("link.title")}</h2>
        <p role="status" className="text-secondary">
          {state}
        </p>
        {!isWaiting && trouble && (
          <p role="alert" className="text-error">
            {t(`trouble.${trouble}`, { device })}
          </p>
        )}
        {!isWaiting && note && <p className="text-secondary">{t(`link.${note}`)}</p>}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button
          variant={isLinked ? "outline" : "default"}
          busy={isWaiting}
          disabled={isLeaving}
          onClick={() => void after(connectObsidian(client, mainAgent === undefined ? [] : [mainAgent]))}
        >
          {t(isLinked ? "link.again" : "link.connect")}
        </Button>
        {(isLinked || isWaiting) && (
          <Button variant="ghost" busy={isLeaving} onClick={() => void after(leave())}>
            {t(isLinked ? "link.disconnect" : "link.stop")}
          </Button>
        )}
      </div>
    </section>
  );
}
