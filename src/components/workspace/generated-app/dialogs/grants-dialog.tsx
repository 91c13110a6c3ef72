import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { ForeignText } from "#src/components/ui/foreign-text.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { t as translate, useTranslation } from "#src/i18n/apps.ts";
import {
  type AppPlatformGrant,
  listAppPlatformGrants,
  revokeAppPlatformGrant,
} from "#src/services/apps/platform-actions.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";

type AppGrantsDialogProps = { client: LocalServerClient; app: DeviceApp; onClose: () => void };

/** What the owner has allowed an app for always, and the way back from that. */
export function AppGrantsDialog({ client, app, onClose }: AppGrantsDialogProps) {
  const { t } = useTranslation(["common", "apps"]);
  const key = `app grants ${client.deviceSn} ${app.name}`;
  const { value: grants, hasFailed, retry, refresh } = useLoaded(key, () => listAppPlatformGrants(client, app.name));
  const [busy, setBusy] = useState<string>();
  const revoke = async ({ id }: AppPlatformGrant) => {
    setBusy(id);
    const isGone = async () =>
      !(await listAppPlatformGrants(client, app.name)).some((one) => one.id === id) || undefined;
    await settled(() => revokeAppPlatformGrant(client, id).then(() => true), isGone).catch((error: unknown) =>
      notify.error(changeFailureText(error, translate("apps:grants.failed")), { cause: error }),
    );
    await refresh();
    setBusy(undefined);
  };
  return (
    <Modal open onClose={onClose} title={t("apps:grants.title", { name: titleOf(app) })} bodyClassName="pt-3">
      {hasFailed ? (
        <DataUnavailableState availability="failed" onAction={retry} />
      ) : !grants ? (
        <SkeletonText lines={3} />
      ) : grants.length === 0 ? (
        <p>{t("apps:grants.none")}</p>
      ) : (
        <ul className="grid gap-1">
          {grants.map((grant) => (
            <li key={grant.id} className="flex items-center gap-3 py-1">
              <span className="min-w-0 flex-1 font-mono text-[0.75rem]/5 wrap-anywhere text-primary">
                <ForeignText>{grant.action}</ForeignText>
              </span>
              <Button
                variant="outline"
                size="sm"
                aria-label={t("actionOn", { action: t("apps:grants.revoke"), name: grant.action })}
                busy={busy === grant.id}
                disabled={busy !== undefined}
                onClick={() => void revoke(grant)}
              >
                {t("apps:grants.revoke")}
              </Button>
            </li>
          ))}
        </ul>
      )}
    </Modal>
  );
}
