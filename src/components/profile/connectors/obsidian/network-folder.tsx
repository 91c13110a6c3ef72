import { useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/obsidian.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";
import { formatRelativeTime } from "#src/utils/chat/converters/relative-time.ts";
import { disconnectObsidian } from "#src/stores/obsidian.ts";
import { PublicAccess } from "./public-access.tsx";
import { useVaultState } from "./vault-link.tsx";

type Password = Awaited<ReturnType<LocalServerClient["listDavCredentials"]>>[number];
type Props = {
  client: LocalServerClient;
  device: string;
  folder: { isOn: boolean; passwords: readonly Password[] };
  onChanged: () => Promise<unknown>;
};

/** Whether programs may work in the device's files, and with which passwords. */
export function NetworkFolder({ client, device, folder: { isOn, passwords }, onChanged }: Props) {
  const { t } = useTranslation("obsidian");
  const confirm = useConfirm();
  const { value: vault } = useVaultState(client.deviceSn);
  const [wanted, setWanted] = useState<boolean>();
  const [removed, setRemoved] = useState<Password["id"]>();
  const tryTo = async (work: () => Promise<unknown>) => {
    await work().catch((error: unknown) => notify.error(changeFailureText(error, t("folder.failed"))));
    await onChanged();
  };
  const change = async (next: boolean) => {
    setWanted(next);
    const isSo = async () => (await client.getDavState()).enabled === next;
    await tryTo(() => settledIf(() => client.setDavState(next), isSo));
    setWanted(undefined);
  };
  const remove = async (id: Password["id"], name: string) => {
    const isSure = await confirm({
      title: t("folder.revokeTitle", { name }),
      description: t("folder.revokeText"),
      confirmLabel: t("folder.revoke"),
      cancelLabel: t("folder.keep"),
      tone: "destructive",
    });
    if (!isSure) return;
    setRemoved(id);
    await tryTo(async () => {
      // This computer has to know that its own is gone.
      const isGone = async () => (await client.listDavCredentials()).every((one) => one.id !== id);
      if (id !== vault?.credentialId) await settledIf(() => client.revokeDavCredential(id), isGone);
      else if (!(await disconnectObsidian(client))) throw new Error("it is still there");
    });
    setRemoved(undefined);
  };
  return (
    <InfoPanel title={t("folder.title", { device })}>
      <ProfileSettingRow
        label={t("folder.on")}
        description={t("folder.onText")}
        control={
          <Switch
            ariaLabel={t("folder.on")}
            checked={wanted ?? isOn}
            disabled={wanted !== undefined}
            onCheckedChange={(next) => void change(next)}
          />
        }
      />
      {isOn && <PublicAccess client={client} />}
      {passwords.map(({ id, last_used_at: used, label }) => {
        // The random part at its end tells only the application whose it is.
        const name = id === vault?.credentialId ? t("folder.this") : label || t("folder.unnamed");
        return (
          <ProfileSettingRow
            key={id}
            label={<bdi>{name}</bdi>}
            description={used ? t("folder.used", { when: formatRelativeTime(used * 1000) }) : t("folder.unused")}
            disabled={removed === id}
            actionLabel={t("folder.revoke")}
            actionAriaLabel={t("folder.revokeLabel", { name })}
            onAction={() => void remove(id, name)}
          />
        );
      })}
    </InfoPanel>
  );
}
