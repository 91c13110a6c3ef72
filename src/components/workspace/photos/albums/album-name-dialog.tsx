import { Images } from "lucide-react";
import { type FormEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useCloseForm } from "#src/hooks/use-close-form.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { LONGEST_ALBUM_TITLE, photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import { counted } from "#src/utils/photos/counted.ts";
import type { AlbumPick } from "#src/utils/photos/media-converters.ts";
import { AlbumPhotoPickerModal } from "./album-photo-picker-modal.tsx";

type AlbumNameDialogProps = {
  /** The name that it has; none for a new album. */
  name?: string | undefined;
  /** Where it is the name of something else. */
  title?: string;
  submitLabel?: string;
  longest?: number;
  /** Whose pictures can be chosen for a new album. Without it the album is for what was chosen before. */
  client?: LocalServerClient;
  onSubmit: (name: string, picks: readonly AlbumPick[]) => Promise<unknown>;
  onClose: () => void;
};

/** Asks for the name of an album. It stays open until the device has taken it. */
export function AlbumNameDialog({ name = "", client, longest = LONGEST_ALBUM_TITLE, ...props }: AlbumNameDialogProps) {
  const { onSubmit, onClose, ...words } = props;
  const { t } = useTranslation("content");
  const [typed, setTyped] = useState(name);
  const [isBusy, setBusy] = useState(false);
  const [picks, setPicks] = useState<readonly AlbumPick[]>([]);
  const [isPicking, setPicking] = useState(false);
  // A name is quickly typed again; a choice among thousands isn't quickly made.
  const leave = useCloseForm(() => picks.length > 0, onClose);
  const title = words.title ?? t(name ? "photoAlbum.albums.rename" : "photoAlbum.albums.new");
  // The Enter that confirms a word of an input method submits no form.
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!typed.trim() || isBusy) return;
    setBusy(true);
    try {
      await onSubmit(typed, picks);
      onClose();
    } catch (cause) {
      notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.operationFailed")), { cause });
      setBusy(false);
    }
  };
  return (
    <Modal open onClose={() => !isBusy && leave()} title={title} width="max-w-100">
      <form className="flex flex-col gap-5" onSubmit={(event) => void submit(event)}>
        <Field label={t("photoAlbum.albums.name")}>
          {(control) => (
            <Input
              {...control}
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is about this field
              autoFocus
              value={typed}
              maxLength={longest}
              onChange={(event) => setTyped(event.target.value)}
            />
          )}
        </Field>
        {client && (
          <Button variant="outline" className="w-full" disabled={isBusy} onClick={() => setPicking(true)}>
            <Images />
            {picks.length ? t("photoAlbum.selected", counted(picks.length)) : t("photoAlbum.albums.choose")}
          </Button>
        )}
        <div className="flex justify-end gap-2">
          <Button variant="outline" size="dialog" disabled={isBusy} onClick={leave}>
            {t("photoAlbum.actions.cancel")}
          </Button>
          <Button type="submit" size="dialog" busy={isBusy} disabled={!typed.trim()}>
            {words.submitLabel ?? t(name ? "photoAlbum.albums.save" : "photoAlbum.albums.create")}
          </Button>
        </div>
      </form>
      {client && isPicking && (
        <AlbumPhotoPickerModal client={client} onPick={setPicks} onClose={() => setPicking(false)} />
      )}
    </Modal>
  );
}
