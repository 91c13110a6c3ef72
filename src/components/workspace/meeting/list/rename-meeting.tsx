import { type FormEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { renameMeeting } from "#src/stores/meetings/list/changes.ts";

const LONGEST_TITLE = 100;

export function RenameMeeting({ meeting, onClose }: { meeting: Meeting; onClose: () => void }) {
  const { t } = useTranslation("meeting");
  const { t: common } = useTranslation();
  const [title, setTitle] = useState(meeting.title);
  const [isBusy, setBusy] = useState(false);
  const save = async (event: FormEvent) => {
    event.preventDefault();
    setBusy(true);
    if (await renameMeeting(meeting.id, title.trim())) onClose();
    setBusy(false);
  };
  return (
    <Modal open onClose={onClose} title={t("renameTitle")} width="max-w-105">
      <form onSubmit={(event) => void save(event)}>
        <Input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is there for this field
          autoFocus
          aria-label={t("renameTitle")}
          maxLength={LONGEST_TITLE}
          value={title}
          onChange={({ target }) => setTitle(target.value)}
        />
        <div className="mt-5 flex justify-end gap-2">
          <Button variant="outline" size="dialog" onClick={onClose}>
            {common("cancel")}
          </Button>
          <Button type="submit" size="dialog" busy={isBusy} disabled={!title.trim()}>
            {t("rename")}
          </Button>
        </div>
      </form>
    </Modal>
  );
}
