import { Check, Pencil, Trash2 } from "lucide-react";
import { type FormEvent, type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { snKey, snMatches } from "#shared/device-serial.ts";
import type { NasFileItem } from "#shared/device-files.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import type { MenuItem } from "#src/components/ui/menu/items.ts";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t as translate, useTranslation } from "#src/i18n/content.ts";
import { type FileTag, itemTags } from "#src/services/local-server/domains/file-tags.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { currentClientOf, getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import {
  FILE_TAGS_CHANGED_EVENT,
  FIRST_TAG_COLOR,
  hasTag,
  isSameTag,
  NO_TAGS,
  reloadFileTags,
  TAG_COLORS,
  tellTagsChanged,
  useFileTags,
} from "#src/stores/device-files/tags.ts";
import { FileTagDot } from "./entry.tsx";

export type TagActions = { create: () => void; menuOf: (tag: FileTag) => readonly MenuItem[] };
/** The files whose tags the device has changed. */
type Patch = (paths: ReadonlySet<string>, has: boolean, tag: FileTag) => void;
type Edited = {
  tag?: FileTag;
  name: string;
  color: string;
  /** It was made for something. */
  onMade?: (tag: FileTag) => void;
};

type TagActionsInput = {
  client: LocalServerClient | null;
  /** The tag whose files are shown is gone. */
  onDeleted: (tag: FileTag) => void;
};

const [AT_ONCE, PART] = [8, 200];

/**
 * Changes one file after the other, and shows them in parts: thousands of requests at once would hold up the page, and many
 * would be given up before their turn. Answers a failure, if there was any.
 */
async function changeEach<Change>(
  all: readonly Change[],
  change: (one: Change) => Promise<unknown>,
  onDone: (done: readonly Change[]) => void,
): Promise<unknown> {
  let failure: unknown;
  for (let at = 0; at < all.length; at += PART) {
    const done: Change[] = [];
    await severalAtOnce(all.slice(at, at + PART), AT_ONCE, (one) =>
      change(one).then(
        () => done.push(one),
        (cause: unknown) => (failure = cause),
      ),
    );
    // The device doesn't answer, or refuses them all.
    if (done.length === 0) break;
    onDone(done);
  }
  return failure;
}

const wordsOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The device's tags: as they are now, wherever they were changed, and all that changes them. */
export function useTagActions({ client, onDeleted }: TagActionsInput) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const confirm = useConfirm();
  const catalogue = useFileTags((all) => (client ? all[snKey(client.deviceSn)] : undefined)) ?? NO_TAGS;
  const [edited, setEdited] = useState<Edited>();
  const isAsking = useRef(false);
  useEffect(() => {
    if (!client) return;
    const reload = () => void reloadFileTags(client);
    reload();
    window.addEventListener(FILE_TAGS_CHANGED_EVENT, reload);
    return () => window.removeEventListener(FILE_TAGS_CHANGED_EVENT, reload);
  }, [client]);

  const offline = () => notify.error(t("notConnected"), { id: "file-tags-offline" });
  const failed = (cause: unknown) => notify.error(changeFailureText(cause, t("tags.failed")), { cause });
  const recolor = async (tag: FileTag, color: string) => {
    if (!client) return offline();
    await client.updateFileTag(tag.id, { color }).catch(failed);
    tellTagsChanged();
  };
  const remove = async (tag: FileTag) => {
    if (!client) return offline();
    if (isAsking.current) return;
    isAsking.current = true;
    const isSure = await confirm({
      appearance: "standard",
      status: "warning",
      title: t("tags.deleteTitle", { name: tag.name }),
      description: t("tags.deleteNote"),
      confirmLabel: t("tags.delete"),
      cancelLabel: common("cancel"),
      tone: "destructive",
    });
    isAsking.current = false;
    // On another device the same number names another tag. This one may have been found on another way meanwhile.
    const now = getCurrentLocalServerClient();
    if (!isSure || (now && !snMatches(now.deviceSn, client.deviceSn))) return;
    const device = currentClientOf(client);
    const isGone = async () => (await device.listFileTags()).every(({ id }) => id !== tag.id) || undefined;
    await settled<unknown>(() => device.deleteFileTag(tag.id), isGone).then(() => onDeleted(tag), failed);
    tellTagsChanged();
  };
  const actions: TagActions = {
    create: () => (client ? setEdited({ name: "", color: FIRST_TAG_COLOR }) : offline()),
    menuOf: (tag) => [
      {
        key: "edit",
        label: t("tags.edit"),
        icon: <Pencil />,
        onClick: () => setEdited({ tag, name: tag.name, color: tag.color ?? FIRST_TAG_COLOR }),
      },
      {
        key: "color",
        label: t("tags.color"),
        icon: <FileTagDot tag={tag} />,
        children: TAG_COLORS.map((color, at) => ({
          key: color,
          label: t("tags.colorNumber", { n: at + 1 }),
          icon: <FileTagDot tag={{ id: color, name: color, color }} />,
          selected: color === tag.color,
          onClick: () => void recolor(tag, color),
        })),
      },
      { type: "divider", key: "line" },
      { key: "delete", label: t("tags.delete"), icon: <Trash2 />, danger: true, onClick: () => void remove(tag) },
    ],
  };

  /** Adds the tag to all files that lack it; when all have it, it is taken off. */
  const toggle = async (items: readonly NasFileItem[], tag: FileTag, patch: Patch) => {
    if (!client) return offline();
    const files = items.filter(({ is_dir }) => !is_dir);
    const isOnAll = files.every(({ tags }) => hasTag(tags, tag));
    const changed = isOnAll ? files : files.filter(({ tags }) => !hasTag(tags, tag));
    const failure = await changeEach(
      changed.map(({ path }) => path),
      (path) => (isOnAll ? client.removeFileTag(path, tag.id) : client.addFileTag(path, tag.id)),
      (done) => patch(new Set(done), !isOnAll, tag),
    );
    if (failure) failed(failure);
    tellTagsChanged();
  };
  const known = useMemo(() => {
    const byName = new Map(catalogue.tags.map((tag) => [tag.name, tag]));
    // Files carry the names of their tags; the colours are the device's.
    return (item: NasFileItem) =>
      itemTags(item.tags).map(
        (one) => byName.get(one.name) ?? catalogue.tags.find((tag) => isSameTag(tag, one)) ?? one,
      );
  }, [catalogue.tags]);

  /** Only tags that the device knows by a number can be taken off. */
  const removeAll = async (items: readonly NasFileItem[], patch: Patch) => {
    if (!client) return offline();
    const worn = items.flatMap((item) =>
      known(item).flatMap((tag) => (/^[1-9]\d*$/.test(tag.id) ? [{ path: item.path, tag }] : [])),
    );
    const failure = await changeEach(
      worn,
      ({ path, tag }) => client.removeFileTag(path, tag.id),
      (done) => {
        for (const [tag, files] of Map.groupBy(done, ({ tag }) => tag))
          patch(new Set(files.map(({ path }) => path)), false, tag);
      },
    );
    if (failure) failed(failure);
    tellTagsChanged();
  };

  const submenu = (items: readonly NasFileItem[], patch: Patch): readonly MenuItem[] => {
    const files = items.filter(({ is_dir }) => !is_dir);
    if (catalogue.tags.length === 0) {
      const onMade = (tag: FileTag) => void toggle(items, tag, patch);
      const create = () => setEdited({ name: "", color: FIRST_TAG_COLOR, onMade });
      return [{ key: "new-tag", label: t("tags.create"), onClick: create }];
    }
    const each = catalogue.tags.map((tag) => ({
      key: `tag-${tag.id}`,
      label: tag.name,
      icon: <FileTagDot tag={tag} />,
      extra: files.length > 0 && files.every(({ tags }) => hasTag(tags, tag)) ? <Check aria-hidden /> : undefined,
      onClick: () => void toggle(items, tag, patch),
    }));
    if (!files.some((item) => known(item).length > 0)) return each;
    return [
      ...each,
      { type: "divider", key: "line" },
      { key: "remove-all", label: t("tags.removeAll"), onClick: () => void removeAll(files, patch) },
    ];
  };

  const dialog: ReactNode = edited && client && (
    <TagDialog
      edited={edited}
      onSubmit={async ({ tag, name, color, onMade }) => {
        const find = async () => (await client.listFileTags()).find((one) => one.name === name);
        // What was left as it was may have been changed elsewhere.
        const changes = { ...(name !== edited.name && { name }), ...(color !== edited.color && { color }) };
        // The device has each name once, so one that is there after a lost answer is this one.
        if (!tag) await settled<unknown>(() => client.createFileTag({ name, color }), find);
        else if (Object.keys(changes).length > 0) await client.updateFileTag(tag.id, changes);
        tellTagsChanged();
        const made = onMade && (await find());
        if (made) onMade(made);
      }}
      onClose={() => setEdited(undefined)}
    />
  );
  return { catalogue, actions, tagsOf: known, submenu, dialog, reload: () => void (client && reloadFileTags(client)) };
}

type TagDialogProps = { edited: Edited; onSubmit: (edited: Edited) => Promise<void>; onClose: () => void };

function TagDialog({ edited, onSubmit, onClose }: TagDialogProps) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const [name, setName] = useState(edited.name);
  const [color, setColor] = useState(edited.color);
  const [state, setState] = useState<{ isBusy: boolean; error?: string }>({ isBusy: false });
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!name.trim() || state.isBusy) return;
    setState({ isBusy: true });
    try {
      await onSubmit({ ...edited, name: name.trim(), color });
      onClose();
    } catch (error) {
      setState({ isBusy: false, error: wordsOf(error) });
    }
  };
  return (
    <Modal open onClose={onClose} title={t(edited.tag ? "tags.edit" : "tags.create")} width="max-w-100">
      <form className="flex flex-col gap-5" onSubmit={(event) => void submit(event)}>
        <Field label={t("tags.name")} error={state.error && t("tags.failed")}>
          {(control) => (
            <Input
              {...control}
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is about this field
              autoFocus
              value={name}
              maxLength={100}
              onChange={(event) => setName(event.target.value)}
            />
          )}
        </Field>
        <TagColorPicker value={color} onChange={setColor} label={t("tags.color")} />
        <div className="flex justify-end gap-2">
          <Button variant="outline" size="dialog" onClick={onClose}>
            {common("cancel")}
          </Button>
          <Button type="submit" size="dialog" busy={state.isBusy} disabled={!name.trim()}>
            {t(edited.tag ? "tags.save" : "tags.create")}
          </Button>
        </div>
      </form>
    </Modal>
  );
}

type TagColorPickerProps = { value: string; onChange: (color: string) => void; label: string };

const TagColorPicker = ({ value, onChange, label }: TagColorPickerProps) => (
  <fieldset>
    <legend className="mb-2 text-footnote font-medium text-secondary">{label}</legend>
    <div className="flex flex-wrap gap-2.5">
      {TAG_COLORS.map((color, at) => (
        <button
          key={color}
          type="button"
          aria-label={translate("content:tags.colorNumber", { n: at + 1 })}
          aria-pressed={color === value}
          className="size-6 cursor-pointer rounded-full aria-pressed:outline-2 aria-pressed:outline-offset-2 aria-pressed:outline-accent"
          style={{ backgroundColor: color }}
          onClick={() => onChange(color)}
        />
      ))}
    </div>
  </fieldset>
);
