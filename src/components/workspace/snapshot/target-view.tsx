import { ArrowLeft, Ellipsis, History, Pencil, Trash2 } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useToday } from "#src/hooks/use-today.ts";
import { useTranslation } from "#src/i18n/snapshot.ts";
import type { Snapshot, SnapshotApi, SnapshotTarget } from "#src/services/local-server/domains/snapshots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useSnapshotStore } from "#src/stores/snapshots/store.ts";
import { formatSnapshotBytes, formatSnapshotTime } from "./labels.ts";
import { SnapshotFileBrowser } from "./snapshot-files.tsx";
import { SnapshotList } from "./snapshot-list.tsx";
import type { SnapshotOperations } from "./use-snapshot-operations.ts";

type TargetViewProps = {
  api: SnapshotApi;
  client: LocalServerClient;
  target: SnapshotTarget;
  operations: SnapshotOperations;
  onBack: () => void;
};

/** One folder through time: when it was kept, and what lay in it then. */
export function SnapshotTargetView({ api, client, target, operations, onBack }: TargetViewProps) {
  const { t } = useTranslation("snapshot");
  const { snapshots, snapshotsTargetId, snapshotsCursor, loadInitialSnapshots } = useSnapshotStore();
  const [held, setHeld] = useState<Snapshot>();
  const [edited, setEdited] = useState<Snapshot>();
  useToday();
  useEffect(() => void loadInitialSnapshots(api, target.id), [api, target.id, loadInitialSnapshots]);

  const listed = snapshotsTargetId === target.id ? snapshots.find(({ id }) => id === held?.id) : undefined;
  // The list begins anew after each change, and one from far down isn't in its first page.
  const asked = listed ?? (snapshotsCursor ? held : undefined);
  // Beside the list there is room for one, and the newest is the likeliest.
  const chosen = asked ?? (snapshotsTargetId === target.id ? snapshots[0] : undefined);
  const isBusy = operations.busy !== undefined;
  /** What was last asked back: a path, or "" for everything. Its button keeps the focus meanwhile. */
  const [wanted, setWanted] = useState<string>();
  const restore = (from: Snapshot, path: string, work: () => Promise<void>) => {
    setWanted(path);
    // The device first keeps the folder as it is. That is the newest one then, and none to bring more back from.
    setHeld(from);
    void work();
  };
  const restoring = operations.busy === "restore" ? wanted : undefined;
  const remove = async (snapshot: Snapshot) => {
    if (await operations.remove(target, snapshot)) setHeld(undefined);
  };

  return (
    <div className="flex min-h-0 flex-1">
      <section
        aria-label={target.name}
        className={cn(
          "flex w-64 shrink-0 flex-col border-r border-line @max-[40rem]/snapshots:w-full @max-[40rem]/snapshots:border-none",
          asked && "@max-[40rem]/snapshots:hidden",
        )}
      >
        <header className="flex h-12 shrink-0 items-center gap-1 px-2">
          <Button variant="ghost" size="toolbar-icon" aria-label={t("back")} onClick={onBack}>
            <ArrowLeft className="size-4" />
          </Button>
          <h2 dir="auto" className="min-w-0 truncate text-title font-semibold" title={target.name}>
            {target.name}
          </h2>
        </header>
        <SnapshotList
          api={api}
          targetId={target.id}
          failures={operations.historyByTarget[target.id]?.failures ?? []}
          chosenId={chosen?.id}
          onChoose={setHeld}
        />
        <footer className="shrink-0 border-t border-line p-3">
          <Button
            variant="outline"
            size="sm"
            className="w-full"
            busy={operations.busy === "capture"}
            disabled={!operations.canCapture(target) || (isBusy && operations.busy !== "capture")}
            onClick={() => void operations.capture(target)}
          >
            {t(operations.busy === "capture" ? "creating" : "captureNow")}
          </Button>
        </footer>
      </section>
      {chosen ? (
        <section
          aria-label={formatSnapshotTime(chosen.takenAt)}
          // Whoever is at work in the newest one stays in it when another is taken.
          onClickCapture={() => setHeld(chosen)}
          className={cn("@container flex min-h-0 min-w-0 flex-1 flex-col", !asked && "@max-[40rem]/snapshots:hidden")}
        >
          <header className="flex min-h-12 shrink-0 flex-wrap items-center gap-x-3 py-2 pr-4 pl-6">
            <Button
              variant="ghost"
              size="toolbar-icon"
              className="-ml-4 hidden @max-[40rem]/snapshots:inline-flex"
              aria-label={t("back")}
              onClick={() => setHeld(undefined)}
            >
              <ArrowLeft className="size-4" />
            </Button>
            <h2 className="text-title font-semibold whitespace-nowrap">{formatSnapshotTime(chosen.takenAt)}</h2>
            <span className="hidden text-footnote whitespace-nowrap text-tertiary tabular-nums @md:inline">
              {formatSnapshotBytes(chosen.size)}
            </span>
            <span className="ml-auto flex items-center gap-2">
              <Button
                variant="outline"
                size="sm"
                busy={restoring === ""}
                disabled={isBusy}
                onClick={() => restore(chosen, "", () => operations.restore(target, chosen))}
              >
                {t("restoreAll")}
              </Button>
              <Dropdown
                placement="bottomRight"
                items={[
                  { key: "edit", label: t("edit"), icon: <Pencil /> },
                  { key: "delete", label: t("delete"), icon: <Trash2 />, danger: true },
                ]}
                onSelect={(key) => (key === "edit" ? setEdited(chosen) : void remove(chosen))}
              >
                <Button variant="ghost" size="toolbar-icon" aria-label={t("snapshotAction")} disabled={isBusy}>
                  <Ellipsis className="size-4" />
                </Button>
              </Dropdown>
            </span>
          </header>
          <SnapshotFileBrowser
            key={chosen.id}
            api={api}
            client={client}
            snapshot={chosen}
            name={target.name}
            isRestoreDisabled={isBusy}
            restoring={restoring}
            onRestore={(entry) => restore(chosen, entry.path, () => operations.restoreEntry(target, chosen, entry))}
          />
        </section>
      ) : (
        <EmptyState className="flex-1 @max-[40rem]/snapshots:hidden" icon={History} title={t("selectSnapshotHint")} />
      )}
      {edited && (
        <EditSnapshot
          snapshot={edited}
          onClose={() => setEdited(undefined)}
          onSave={(change) => operations.edit(edited, change)}
        />
      )}
    </div>
  );
}

type EditSnapshotProps = {
  snapshot: Snapshot;
  onClose: () => void;
  /** Answers whether it is saved. */
  onSave: (change: Pick<Snapshot, "description" | "keepForever">) => Promise<boolean>;
};

function EditSnapshot({ snapshot, onClose, onSave }: EditSnapshotProps) {
  const { t } = useTranslation("snapshot");
  const [description, setDescription] = useState(snapshot.description);
  const [keepForever, setKeepForever] = useState(snapshot.keepForever);
  const [isBusy, setBusy] = useState(false);
  const save = async () => {
    if (isBusy) return;
    setBusy(true);
    if (await onSave({ description, keepForever })) onClose();
    else setBusy(false);
  };
  return (
    <Modal open onClose={() => !isBusy && onClose()} title={t("editTitle")}>
      <form
        className="grid gap-5 pt-2"
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <Field label={t("editNote")}>
          {(control) => (
            <Input
              {...control}
              value={description}
              maxLength={200}
              placeholder={t("editNotePlaceholder")}
              onChange={({ target }) => setDescription(target.value)}
            />
          )}
        </Field>
        <div className="flex items-center gap-4 text-small">
          <span className="flex-1">
            {t("keepForever")}
            <span className="block text-footnote text-tertiary">{t("retentionPermanentDesc")}</span>
          </span>
          <Switch checked={keepForever} onCheckedChange={setKeepForever} ariaLabel={t("keepForever")} />
        </div>
        <div className="flex justify-end gap-2">
          <Button variant="outline" disabled={isBusy} onClick={onClose}>
            {t("cancel")}
          </Button>
          <Button type="submit" busy={isBusy}>
            {t("save")}
          </Button>
        </div>
      </form>
    </Modal>
  );
}
