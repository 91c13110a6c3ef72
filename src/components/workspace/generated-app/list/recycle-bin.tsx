import { LoaderCircle, Trash2, Undo2 } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t as translate, useTranslation } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { failureReason } from "#src/services/local-server/index.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { deleteAppInstance, type RecoverResult, recoverAppInstance } from "#src/stores/device-apps/change-app.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";
import { deviceNow } from "#src/stores/device-apps/device-now.ts";
import { AppIcon } from "../app-icon.tsx";
import { tellDeleted } from "../dialogs/tell-deleted.ts";
import { moveKeyOf } from "./order.ts";
import { momentText } from "#src/utils/moment-text.ts";

function tellRecovered(result: RecoverResult, name: string): void {
  if (result.result === "recovered") notify.success(translate("apps:bin.recovered", { name }));
  else if (result.result === "unknown") notify.info(translate("apps:bin.recoverUnknown"));
  else if (result.result === "conflict") notify.error(translate("apps:bin.recoverConflict"));
  else if (result.result === "full") {
    const { max } = result;
    notify.error(max ? translate("apps:bin.recoverAppLimit", { max }) : translate("apps:bin.recoverAppLimitUnknown"));
  } else if (result.result === "failed")
    notify.error(translate("apps:bin.recoverFailed", { message: failureReason(result.error) }));
}

type GeneratedAppRecycleBinProps = { apps: readonly DeviceApp[]; reload: () => Promise<void> };

/** Deleted apps, each with a way back. Several may have had the same name. */
export function GeneratedAppRecycleBin({ apps, reload }: GeneratedAppRecycleBinProps) {
  const { t } = useTranslation(["common", "apps"]);
  const confirm = useConfirm();
  const client = useStandingLocalServerClient();
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  const [isPurging, setPurging] = useState(false);
  const mark = (key: string, isBusy: boolean) =>
    setBusy((now) => new Set(isBusy ? [...now, key] : [...now].filter((one) => one !== key)));

  const recover = async (app: DeviceApp) => {
    const key = moveKeyOf(app);
    if (busy.has(key)) return;
    mark(key, true);
    const result = await recoverAppInstance(deviceNow(client), app);
    tellRecovered(result, titleOf(app));
    if (result.result === "recovered" || result.result === "unknown") await reload();
    mark(key, false);
  };
  const purge = async (app: DeviceApp) => {
    const name = titleOf(app);
    const now = deviceNow(client);
    const isSure = await confirm({
      title: translate("apps:bin.purgeTitle", { name }),
      description: translate("apps:bin.purgeNote"),
      confirmLabel: translate("apps:bin.purgeYes"),
      cancelLabel: translate("apps:bin.keep"),
      tone: "destructive",
    });
    if (!isSure) return;
    setPurging(true);
    const result = await deleteAppInstance(now, app, true);
    tellDeleted(result, name);
    if (result.result !== "left") await reload();
    setPurging(false);
  };

  if (!apps.length) return <p>{t("apps:bin.empty")}</p>;
  return (
    <ul className="-mx-2 grid">
      {apps.map((app) => {
        const name = titleOf(app);
        const isBusy = busy.has(moveKeyOf(app));
        return (
          <li
            key={moveKeyOf(app)}
            data-testid={`generated-app.recycled.${app.name}`}
            className="flex min-w-0 items-center gap-3 rounded-control px-2 py-2"
          >
            <AppIcon app={app} className="size-8 rounded-control text-[1.25rem]" />
            <div className="min-w-0 flex-1">
              <div className="truncate text-small font-medium text-primary">{name}</div>
              <div className="truncate text-footnote text-tertiary">{app.description.trim() || "-"}</div>
              {app.deleted_at && (
                <time dateTime={app.deleted_at} className="block truncate text-caption text-tertiary">
                  {t("apps:bin.deletedAt", { date: momentText(app.deleted_at) })}
                </time>
              )}
            </div>
            <IconTooltip label={t("apps:bin.purge", { name })}>
              <Button
                variant="ghost"
                size="icon-sm"
                className="text-rest"
                aria-label={t("apps:bin.purge", { name })}
                data-testid={`generated-app.purge.${app.name}`}
                disabled={isBusy || isPurging}
                onClick={() => void purge(app)}
              >
                <Trash2 aria-hidden className="size-4" strokeWidth={1.75} />
              </Button>
            </IconTooltip>
            <Button
              variant="outline"
              size="sm"
              data-testid={`generated-app.recover.${app.name}`}
              disabled={isBusy}
              onClick={() => void recover(app)}
            >
              {isBusy ? (
                <LoaderCircle aria-hidden className="size-3.5 motion-turn" />
              ) : (
                <Undo2 aria-hidden className="size-3.5" strokeWidth={1.75} />
              )}
              {t("apps:bin.recover")}
            </Button>
          </li>
        );
      })}
    </ul>
  );
}
