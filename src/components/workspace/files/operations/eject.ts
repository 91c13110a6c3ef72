import type { Confirm } from "#src/components/ui/confirm/confirm.tsx";
import type { TreeRoot } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { rootSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { refreshNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import type { Disks } from "../use-disks.ts";
import { takeOutDisk } from "./take-out-disk.ts";

/** Lets the user take a disk out. Until the device agrees nothing changes. */
export async function ejectDisk(
  root: TreeRoot,
  { disks, client, confirm }: { client: LocalServerClient; disks: Disks; confirm: Confirm },
): Promise<void> {
  if (!(await takeOutDisk({ path: root.path, name: root.label }, { client, confirm }))) return;
  disks.forgetDisk(root);
  const { selected, roots, select } = useContextTreeStore.getState();
  const others = roots.filter(({ key }) => key !== root.key);
  const next = others.find(({ kind }) => kind === "user") ?? others[0];
  if (!selected && next) select(rootSelection(next));
  await refreshNasSpaces(client);
}
