import { FolderPlus } from "lucide-react";
import { useEffect, useState } from "react";
import { NasSpaceType } from "#shared/device-files.ts";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import { isAllowed } from "#src/services/device-files/place-rights.ts";
import type { LocalServerClient, NasSpace } from "#src/services/local-server/index.ts";
import { refreshNasSpaces, useNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { isWithin, joinDevicePath, normalizeTaskPath } from "#src/utils/device-files/paths.ts";
import { type FolderCrumb, FolderTreeRow } from "./folder-tree-row.tsx";
import { NewFolderRow, useNewFolder } from "./new-folder.tsx";
import { useFolders } from "./use-folders.ts";

export function spaceDisplayName(space: NasSpace, myFilesLabel: string, agentsLabel: string): string {
  if (space.type === NasSpaceType.User) return myFilesLabel;
  if (space.type !== NasSpaceType.Agent) return space.name;
  const name = space.name.trim() || space.agent_id?.trim();
  return space.agent_id && name ? `${agentsLabel} / ${name}` : agentsLabel;
}

type FolderPickerModalProps = {
  open: boolean;
  client: LocalServerClient;
  title: string;
  confirmLabel: string;
  /** Something is put into the folder, so it has to be one that takes it. */
  takes?: boolean;
  /** Folders into which nothing may go: neither they nor what lies in them can be chosen. */
  disabledPaths?: readonly string[];
  onClose: () => void;
  onPick: (path: string) => void;
};

/** The kinds of spaces into which the user may put something. */
const WRITABLE: readonly number[] = [NasSpaceType.User, NasSpaceType.Agent, NasSpaceType.AgentSpaceBase];

/** Chooses a folder of the device, or makes a new one for it. */
export function FolderPickerModal(props: FolderPickerModalProps) {
  const { open, client, title, confirmLabel, disabledPaths = [], takes = false, onClose, onPick } = props;
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const tree = useFolders(client);
  const { spaces, error, isReady } = useNasSpaces({ client });
  const [picked, setPicked] = useState<readonly FolderCrumb[]>([]);
  const folded = picked.findIndex((crumb) => !tree.expanded.has(crumb.path));
  // In a folder that was folded up since, nobody would see where things go.
  const chosen = folded < 0 ? picked : picked.slice(0, folded + 1);
  const path = chosen.at(-1)?.path;

  const tops = spaces
    .filter(({ type }) => WRITABLE.includes(type))
    .toSorted((one, other) => WRITABLE.indexOf(one.type) - WRITABLE.indexOf(other.type));
  const [first] = tops;
  const firstPath = first?.path;
  const { load, expand } = tree;
  // Whoever comes for a folder needn't open the first one.
  useEffect(() => {
    if (open && firstPath) void load(firstPath).then(({ folders }) => folders.length > 0 && expand(firstPath));
  }, [open, firstPath, load, expand]);

  const labelOf = (space: NasSpace) =>
    spaceDisplayName(space, t("contextLibrary.root.userFallback"), t("contextLibrary.root.agentSpace"));
  const isDisabled = (folder: string) =>
    disabledPaths.some((one) => isWithin(folder, one)) || (takes && !isAllowed("put", folder, spaces));

  const folder = useNewFolder(
    client,
    () => path ?? "/",
    async (name) => {
      if (!path) return;
      const { folders } = await load(path);
      expand(path);
      const made = folders.find(({ filename }) => filename === name);
      const crumbs = [...chosen, { name, path: made?.path ?? joinDevicePath(normalizeTaskPath(path), name) }];
      // Who has chosen another one meanwhile wants that.
      setPicked((now) => (now === picked ? crumbs : now));
    },
  );

  return (
    <Modal
      open={open}
      onClose={onClose}
      title={title}
      className="h-[min(560px,85vh)]"
      bodyClassName="mb-0 flex flex-col px-4 pt-4 pb-4"
      footer={
        <>
          <Button
            variant="ghost"
            className="mr-auto"
            disabled={!path || folder.row !== undefined}
            onClick={folder.begin}
          >
            <FolderPlus size={16} strokeWidth={1.75} aria-hidden />
            {t("contextLibrary.menu.newFolder")}
          </Button>
          <Button variant="outline" onClick={onClose}>
            {common("cancel")}
          </Button>
          <Button disabled={!path || isDisabled(path)} onClick={() => path && onPick(path)}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      {tops.length === 0 && !isReady && <SkeletonText lines={4} />}
      {tops.length === 0 && error !== undefined && (
        <DataUnavailableState
          availability="failed"
          message={humanizeFileError(error, t("contextLibrary.content.spacesFailed"))}
          onAction={() => refreshNasSpaces(client)}
        />
      )}
      <ul role="tree" aria-label={title} className="min-h-0 flex-1 overflow-y-auto">
        {tops.map((space) => (
          <FolderTreeRow
            key={space.path}
            item={space}
            label={labelOf(space)}
            depth={0}
            crumbs={[{ name: labelOf(space), path: space.path }]}
            selectedPath={path}
            tree={tree}
            isDisabled={isDisabled}
            onSelect={(crumbs) => {
              setPicked(crumbs);
              folder.end();
            }}
            creatingPath={folder.row ? path : undefined}
            renderCreateRow={(depth) => folder.row && <NewFolderRow depth={depth} {...folder.row} />}
          />
        ))}
      </ul>
    </Modal>
  );
}
