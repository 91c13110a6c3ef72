import { HardDrive } from "lucide-react";
import { useState } from "react";
import { NasSpaceType } from "#shared/device-files.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { takeOutDisk } from "#src/components/workspace/files/index.ts";
import { t, useTranslation } from "#src/i18n/connections.ts";
import "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { refreshNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { SHOWN_WHEN_WANTED } from "../../service-row.tsx";
import type { Around, ThingKind } from "./kind.ts";

const disks = {
  name: "disks",
  load: async (client: LocalServerClient) => {
    const { spaces } = await client.getNasSpaces({});
    return spaces
      .filter(({ type, path }) => type === NasSpaceType.External && path.trim())
      .map(({ path, name, external }) => {
        const { storage_name, total_size = 0, used_size = 0 } = external ?? {};
        const ownName = storage_name?.trim() || name.trim() || path.split("/").findLast(Boolean) || path;
        return { path, name: ownName, total: Math.max(0, total_size), used: Math.max(0, used_size) };
      });
  },
  isRestless: true,
} as const;

/** Disks that are plugged into the device. */
export const disksAtHome: ThingKind = {
  lists: [disks],
  rows: (home) =>
    (home.of(disks) ?? []).map(({ path, name, total, used }) => ({
      key: `disk ${path}`,
      icon: HardDrive,
      name,
      detail: total
        ? t("connections:atHome.disk.used", { used: formatBytes(used), total: formatBytes(total) })
        : t("connections:atHome.disk.kind"),
      opens: { folder: path },
      beside: (around) => <Eject name={name} path={path} {...around} />,
    })),
};

function Eject({ name, path, client, home }: Pick<Around, "client" | "home"> & { name: string; path: string }) {
  const { t } = useTranslation(["connections", "content"]);
  const confirm = useConfirm();
  const [isBusy, setBusy] = useState(false);
  const eject = async () => {
    setBusy(true);
    // The library hears of it, too.
    if (await takeOutDisk({ path, name }, { client, confirm })) void refreshNasSpaces(client);
    await home.refresh(disks);
    setBusy(false);
  };
  return (
    <Button
      variant="outline"
      size="sm"
      // Over the end of the words, which need all of the row while nobody is there.
      className={cn("absolute right-0 touch:relative", SHOWN_WHEN_WANTED)}
      busy={isBusy}
      onClick={() => void eject()}
    >
      {t("content:contextLibrary.external.eject.action")}
    </Button>
  );
}
