import { Folder, HardDrive, SearchX, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useDeviceBack } from "#src/components/ui/use-device-back.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { TreeRoot } from "#src/services/device-files/roots.ts";

type ListingProps = {
  /** The entries are those that a search has found. */
  isSearch: boolean;
  failure: string | undefined;
  /** Only a part of it couldn't be read. */
  isPartly: boolean;
  isLoading: boolean;
  empty: string | undefined;
  /** What can be done about that. */
  nextStep?: ReactNode;
  onRetry: () => unknown;
  /** The folder has gone, and only this leads on. */
  onLeave?: (() => void) | undefined;
  children: ReactNode;
};

/** The list, or why there is none. A device that can't be reached never looks like an empty folder. */
export function Listing({
  isSearch,
  failure,
  isPartly,
  isLoading,
  empty,
  nextStep,
  onRetry,
  onLeave,
  children,
}: ListingProps) {
  const { t } = useTranslation();
  const { t: files } = useTranslation("content");
  useDeviceBack(() => {
    if (failure !== undefined && isPartly) onRetry();
  });
  if (failure !== undefined && onLeave)
    return (
      <EmptyState
        className="flex-1"
        icon={Folder}
        title={failure}
        action={
          <Button variant="outline" size="sm" onClick={onLeave}>
            {files("files.openAbove")}
          </Button>
        }
      />
    );
  if (failure !== undefined && !isPartly)
    return <DataUnavailableState className="flex-1" availability="failed" message={failure} onAction={onRetry} />;
  return (
    <>
      {failure !== undefined && (
        <p role="alert" className="flex h-9 shrink-0 items-center gap-3 px-6 text-footnote text-secondary">
          <TriangleAlert className="size-4 shrink-0 text-warning" strokeWidth={1.75} aria-hidden />
          <span className="truncate">{failure}</span>
          <Button variant="link" size="sm" onClick={onRetry}>
            {t("retry")}
          </Button>
        </p>
      )}
      {children}
      {!isLoading && empty !== undefined && (
        <div className="pointer-events-none absolute inset-0 grid place-items-center">
          <EmptyState
            icon={isSearch ? SearchX : Folder}
            title={empty}
            action={nextStep && <span className="pointer-events-auto">{nextStep}</span>}
          />
        </div>
      )}
    </>
  );
}

const WIDTHS = ["w-1/4", "w-2/5", "w-1/3", "w-1/4", "w-1/2", "w-1/3"];

/** Stands where the entries will be, as long as nobody knows how many there are. */
export const ComingEntries = ({ isGrid }: { isGrid: boolean }) => (
  <div aria-hidden className={isGrid ? "mx-3 mt-1 grid grid-cols-[repeat(auto-fill,minmax(150px,1fr))] gap-4" : ""}>
    {WIDTHS.map((width, at) =>
      isGrid ? (
        <Skeleton key={at} className="aspect-4/3 rounded-control" />
      ) : (
        <div key={at} className="flex h-10 items-center gap-3 px-3">
          <Skeleton className="size-7 shrink-0" />
          <Skeleton className={`h-3.5 ${width}`} />
        </div>
      ),
    )}
  </div>
);

/** Nothing of a disk is shown before the user opens it, whoever has led there. */
export function ClosedDisk({ disk, onOpen }: { disk: TreeRoot; onOpen: () => void }) {
  const { t } = useTranslation("content");
  return (
    <EmptyState
      className="flex-1"
      icon={HardDrive}
      title={disk.label}
      action={
        <Button variant="outline" size="sm" onClick={onOpen}>
          {t("files.open")}
        </Button>
      }
    />
  );
}

type DisksProps = {
  roots: readonly TreeRoot[];
  onOpen: (disk: TreeRoot) => void;
  onEject: (disk: TreeRoot) => void;
};

/** Disks are read only once they are opened. */
export function Disks({ roots, onOpen, onEject }: DisksProps) {
  const { t } = useTranslation("content");
  const disks = roots.filter(({ kind }) => kind === "external");
  if (disks.length === 0) return <EmptyState className="flex-1" icon={HardDrive} title={t("hub.noDisks")} />;
  return (
    <ul className="px-3 py-2">
      {disks.map((disk) => (
        <li key={disk.key} className="flex items-center gap-2">
          <button
            type="button"
            className="flex h-10 min-w-0 flex-1 cursor-pointer items-center gap-3 rounded-control px-3 text-left text-small transition-colors hover:bg-fill"
            onClick={() => onOpen(disk)}
          >
            <HardDrive className="size-4 text-rest" strokeWidth={1.75} aria-hidden />
            {disk.label}
          </button>
          <Button variant="ghost" size="sm" onClick={() => onEject(disk)}>
            {t("contextLibrary.menu.eject")}
          </Button>
        </li>
      ))}
    </ul>
  );
}
