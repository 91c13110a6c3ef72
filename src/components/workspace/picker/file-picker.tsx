import { type ReactNode, useMemo, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { Button } from "#src/components/ui/button.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Tag } from "#src/components/ui/tag.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { dirnameTaskPath, pathName } from "#src/utils/device-files/paths.ts";
import { mergePage } from "#src/utils/paged-list/merge-page.ts";
import {
  PickerConfirmBar,
  PickerRowFile,
  PickerRowFolder,
  PickerSearchBar,
  PickerSectionHeader,
  PickerShell,
  PickerTypeFilter,
} from "./picker-parts.tsx";
import { type PickerFacetId, type PickerRoot, resolvePickerRoots, ROOT_CATEGORY_ORDER } from "./picker-roots.ts";
import { usePickerList } from "./use-picker-list.ts";
import { usePickerSelection } from "./use-picker-selection.ts";

type FilePickerProps = {
  client: LocalServerClient;
  currentAgentId: string | null;
  title: string;
  appearance?: "legacy" | "standard";
  /** What is shown at first. */
  kind?: PickerFacetId;
  /** The first one that is clicked is the choice. */
  single?: boolean;
  /** In the order in which they were picked. */
  onAdd: (paths: readonly string[]) => void;
  onClose: () => void;
};

type Folder = { items?: readonly NasFileItem[]; total?: number; error?: string; loading: boolean };
/** So many entries are listed at once. */
const PAGE = 500;

/** Up to 20 files of the device, numbered as they are picked. */
export function FilePicker({
  client,
  currentAgentId,
  title,
  appearance = "standard",
  kind,
  single = false,
  onAdd,
  onClose,
}: FilePickerProps) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const { spaces, error: spacesError, isLoading: spacesLoading, isReady } = useNasSpaces({ client });
  const labels = useMemo(() => ({ user: t("picker.user"), agent: t("picker.agentSpace") }), [t]);
  const roots = useMemo(
    () => resolvePickerRoots({ spaces, spacesError, spacesLoading, currentAgentId, labels }),
    [spaces, spacesError, spacesLoading, currentAgentId, labels],
  );
  const [text, setText] = useState("");
  const [facet, setFacet] = useState(kind);
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [folders, setFolders] = useState<Readonly<Record<string, Folder>>>({});
  const selection = usePickerSelection();
  const flat = usePickerList({ client, roots, text, facet, agentId: currentAgentId });

  const readMore = async (path: string) => {
    const { items, total, loading } = folders[path] ?? {};
    if (loading) return;
    const known = { ...(items && { items }), ...(total !== undefined && { total }) };
    const tell = (folder: Folder) => setFolders((all) => ({ ...all, [path]: folder }));
    tell({ ...known, loading: true });
    try {
      // What moved on meanwhile came twice, and is counted once.
      const index = Math.ceil((items?.length ?? 0) / PAGE) + 1;
      const page = await client.getFileList(path, { index, size: PAGE });
      const all = mergePage(items ?? [], page.content, (item) => item.path);
      // A list that doesn't grow has come to its end, whatever the device counts.
      tell({ items: all, total: all.length > (items?.length ?? 0) ? page.total : all.length, loading: false });
    } catch (error) {
      tell({ ...known, error: humanizeFileError(error, t("contextLibrary.tree.loadFailed")), loading: false });
    }
  };
  const toggleFolder = async (path: string) => {
    const isOpen = expanded.has(path);
    setExpanded(new Set(isOpen ? [...expanded].filter((one) => one !== path) : [...expanded, path]));
    if (!isOpen && !folders[path]?.items) await readMore(path);
  };

  const file = (item: NasFileItem, depth: number, hint?: string) => {
    const selectedIndex = selection.indexOf(item.path);
    return (
      <PickerRowFile
        key={item.path}
        name={item.filename}
        fileType={item.file_type}
        size={item.size}
        pathHint={hint}
        depth={depth}
        selectedIndex={selectedIndex}
        disabled={!selection.canSelect && selectedIndex === 0}
        onClick={() => (single ? onAdd([item.path]) : selection.toggle(item.path))}
      />
    );
  };
  const childrenOf = (path: string, depth: number): ReactNode[] => {
    if (!expanded.has(path)) return [];
    const { items = [], total = 0, error, loading } = folders[path] ?? {};
    return [
      ...items.filter(({ is_dir: isFolder }) => isFolder).flatMap((item) => folder(item.path, item.filename, depth)),
      ...items.filter(({ is_dir: isFolder }) => !isFolder).map((item) => file(item, depth)),
      error !== undefined && note(`error ${path}`, error),
      items.length < total && (
        <Button
          key={`more ${path}`}
          variant="ghost"
          size="sm"
          className="ml-6"
          busy={loading === true}
          onClick={() => void readMore(path)}
        >
          {common("preview.loadMoreContent", { percent: Math.floor((items.length / total) * 100) })}
        </Button>
      ),
    ];
  };
  const folder = (path: string, name: string, depth: number, highlighted = false): ReactNode[] => [
    <PickerRowFolder
      key={path}
      name={name}
      depth={depth}
      expanded={expanded.has(path)}
      loading={folders[path]?.loading ?? false}
      highlighted={highlighted}
      onClick={() => void toggleFolder(path)}
    />,
    ...childrenOf(path, depth + 1),
  ];
  const note = (key: string, words: string) => (
    <p key={key} role="status" className="py-1.5 pl-9 text-footnote text-tertiary">
      {words}
    </p>
  );
  const root = ({ path, label, agentId }: PickerRoot): ReactNode[] => {
    const { items } = folders[path] ?? {};
    const isHome = agentId !== undefined && agentId === currentAgentId;
    return [
      ...folder(path, label, 0, isHome),
      expanded.has(path) && items?.length === 0 && note(`empty ${path}`, t("picker.spaceEmpty")),
    ];
  };

  return (
    <PickerShell appearance={appearance} title={title} onClose={onClose}>
      <div className="flex shrink-0 items-center gap-2 px-5 pb-2">
        <PickerSearchBar value={text} onChange={setText} />
        {facet && <Tag>{t(`picker.facets.${facet}`)}</Tag>}
        <PickerTypeFilter value={facet} onChange={setFacet} />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        {flat ? (
          <>
            {(flat.loading || !isReady) && <SkeletonText lines={4} className="px-4 py-3" />}
            {flat.error !== undefined && note("failed", flat.error)}
            {isReady &&
              !flat.loading &&
              flat.error === undefined &&
              flat.items.length === 0 &&
              note("none", t("picker.nothing"))}
            {flat.items.map((item) => file(item, 0, pathName(dirnameTaskPath(item.path))))}
          </>
        ) : !isReady ? (
          <SkeletonText lines={4} className="p-5" />
        ) : (
          ROOT_CATEGORY_ORDER.map((category) => {
            const own = roots.filter((one) => one.category === category);
            return (
              own.length > 0 && (
                <section key={category}>
                  <PickerSectionHeader category={category} />
                  {own.flatMap(root)}
                </section>
              )
            );
          })
        )}
      </div>
      {!single && (
        <PickerConfirmBar
          appearance={appearance}
          count={selection.count}
          onConfirm={() => onAdd(selection.collect())}
          onCancel={onClose}
        />
      )}
    </PickerShell>
  );
}
