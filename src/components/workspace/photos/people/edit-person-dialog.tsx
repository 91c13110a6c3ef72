import { type FormEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import type { PersonEdit } from "#src/stores/photos/edit-person.ts";
import {
  type FaceCluster,
  type FaceType,
  RELATIONSHIPS,
  resolveRelationshipSelection,
} from "#src/stores/photos/people.ts";
import { relationshipText } from "./person-name.ts";

/** As long as a name that face and voice share may be. */
export const LONGEST_NAME = 50;
const [UNSAID, CUSTOM] = ["unsaid", "custom"] as const;

type EditPersonDialogProps = {
  cluster: FaceCluster;
  type: FaceType;
  /** Resolves when it was saved, or the user has thought better of it. */
  onSubmit: (edit: PersonEdit) => Promise<unknown>;
  onClose: () => void;
};

/** Names somebody, and says how they belong to the user. */
export function EditPersonDialog({ cluster, type, onSubmit, onClose }: EditPersonDialogProps) {
  const { t } = useTranslation("content");
  const [name, setName] = useState(cluster.name);
  const [selection, setSelection] = useState(() => resolveRelationshipSelection(cluster.relationship));
  const [isBusy, setBusy] = useState(false);
  const chosen = selection.customMode ? selection.customText.trim() : selection.preset;
  /** A device can't take a name away. */
  const isNameMissing = !name.trim() && cluster.name.trim() !== "";
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isBusy || isNameMissing) return;
    setBusy(true);
    try {
      const isChanged = type === "human" && chosen !== cluster.relationship.trim();
      await onSubmit({ name, ...(isChanged && { relationship: chosen }) });
    } catch (cause) {
      notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.operationFailed")), { cause });
    }
    setBusy(false);
  };
  const options = [
    { value: UNSAID, label: t("photoAlbum.people.notSet") },
    ...RELATIONSHIPS.map((value) => ({ value, label: relationshipText(value) })),
    { value: CUSTOM, label: t("photoAlbum.people.custom") },
  ];
  return (
    <Modal open title={t("photoAlbum.people.edit")} width="max-w-100" onClose={() => !isBusy && onClose()}>
      <form className="flex flex-col gap-5" onSubmit={(event) => void submit(event)}>
        <Field label={t("photoAlbum.people.name")}>
          {(control) => (
            <Input
              {...control}
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is about this field
              autoFocus
              value={name}
              maxLength={LONGEST_NAME}
              onChange={(event) => setName(event.target.value)}
            />
          )}
        </Field>
        {type === "human" && (
          <div className="grid gap-1.5">
            <span aria-hidden className="text-footnote font-medium">
              {t("photoAlbum.people.relationship")}
            </span>
            <Select
              ariaLabel={t("photoAlbum.people.relationship")}
              value={selection.customMode ? CUSTOM : selection.preset || UNSAID}
              options={options}
              onChange={(value) =>
                setSelection({
                  ...selection,
                  customMode: value === CUSTOM,
                  preset: value === CUSTOM || value === UNSAID ? "" : value,
                })
              }
            />
            {selection.customMode && (
              <Input
                aria-label={t("photoAlbum.people.customLabel")}
                value={selection.customText}
                maxLength={LONGEST_NAME}
                onChange={(event) => setSelection({ ...selection, customText: event.target.value })}
              />
            )}
          </div>
        )}
        <div className="flex justify-end gap-2">
          <Button variant="outline" size="dialog" disabled={isBusy} onClick={onClose}>
            {t("photoAlbum.actions.cancel")}
          </Button>
          <Button type="submit" size="dialog" busy={isBusy} disabled={isNameMissing}>
            {t("photoAlbum.people.save")}
          </Button>
        </div>
      </form>
    </Modal>
  );
}
