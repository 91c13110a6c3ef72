import { notify } from "#src/components/ui/notify.tsx";
import type { Confirm } from "#src/components/ui/confirm/confirm.tsx";
import { t } from "#src/i18n/content.ts";
import { externalEjectErrorMessage } from "#src/services/device-files/eject-error.ts";
import type { TreeRoot } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { rootSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { refreshNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import type { Disks } from "../use-disks.ts";

/** Lets the user take a disk out. Until the device agrees nothing changes. */
export async function ejectDisk(
  root: TreeRoot,
  { client, disks, confirm }: { client: LocalServerClient; disks: Disks; confirm: Confirm },
): Promise<void> {
  const name = root.label;
  const isWanted = await confirm({
    title: t("content:contextLibrary.external.eject.title", { name }),
    description: t("content:contextLibrary.external.eject.description"),
    confirmLabel: t("content:contextLibrary.external.eject.action"),
  });
  if (!isWanted) return;
  try {
    await client.ejectExternalSpace(root.path);
  } catch (cause) {
    notify.error(externalEjectErrorMessage(cause), { cause });
    return;
  }
  notify.success(t("content:contextLibrary.external.eject.success", { name }));
  disks.forgetDisk(root);
  const { selected, roots, select } = useContextTreeStore.getState();
  const others = roots.filter(({ key }) => key !== root.key);
  const next = others.find(({ kind }) => kind === "user") ?? others[0];
  if (!selected && next) select(rootSelection(next));
  await refreshNasSpaces(client);
}
