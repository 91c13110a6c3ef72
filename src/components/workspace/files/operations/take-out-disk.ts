import type { Confirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import { externalEjectErrorMessage } from "#src/services/device-files/eject-error.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";
import { normalizeTaskPath } from "#src/utils/device-files/paths.ts";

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
  const isOut = async () => {
    const { spaces } = await client.getNasSpaces();
    const isIt = (space: { path: string }) => normalizeTaskPath(space.path) === normalizeTaskPath(path);
    // A device always has places of its own.
    if (!spaces.length) throw new Error("the device lists no places, which says nothing about the disk");
    return !spaces.some(isIt);
  };
  try {
    await settledIf(() => client.ejectExternalSpace(path), isOut);
  } catch (cause) {
    notify.error(externalEjectErrorMessage(cause), { cause });
    return false;
  }
  notify.success(t("content:contextLibrary.external.eject.success", { name }));
  return true;
}
