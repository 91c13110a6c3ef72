import type { Confirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import { externalEjectErrorMessage } from "#src/services/device-files/eject-error.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

/** Asks whether a disk may be taken out of the device, and says how that went. True once it may. */
export async function takeOutDisk(
  { path, name }: { path: string; name: string },
  { client, confirm }: { client: LocalServerClient; confirm: Confirm },
): Promise<boolean> {
  const isWanted = await confirm({
    title: t("content:contextLibrary.external.eject.title", { name }),
    description: t("content:contextLibrary.external.eject.description"),
    confirmLabel: t("content:contextLibrary.external.eject.action"),
  });
  if (!isWanted) return false;
  try {
    await client.ejectExternalSpace(path);
  } catch (cause) {
    notify.error(externalEjectErrorMessage(cause), { cause });
    return false;
  }
  notify.success(t("content:contextLibrary.external.eject.success", { name }));
  return true;
}
