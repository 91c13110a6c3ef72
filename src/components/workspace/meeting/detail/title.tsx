import { useRef, useState } from "react";
import { cut } from "#shared/cut.ts";
import { Input } from "#src/components/ui/input.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { renameMeeting } from "#src/stores/meetings/list/changes.ts";
import { isComposing } from "#src/utils/composing.ts";
import { untitledLabel } from "../list/untitled.ts";

const LONGEST_TITLE = 100;
const LEAST_WIDTH = 180;

/** A press on the title changes it. */
export function MeetingTitle({ meeting }: { meeting: Meeting }) {
  const { t } = useTranslation("meeting");
  const client = useLocalServerClient();
  const [editing, setEditing] = useState<{ text: string; width: number }>();
  /** Who ends it by a key stays where they were. */
  const staysHere = useRef(false);
  const shown = meeting.title || t(untitledLabel(meeting));
  if (!editing) {
    return (
      <h1 className="min-w-0 truncate text-small font-semibold">
        <button
          ref={(button) => {
            if (staysHere.current) button?.focus();
            staysHere.current = false;
          }}
          type="button"
          title={client ? t("rename") : shown}
          disabled={!client}
          className="max-w-full truncate rounded-chip enabled:cursor-text"
          onClick={({ currentTarget }) =>
            setEditing({
              text: cut(meeting.title, LONGEST_TITLE),
              width: Math.max(LEAST_WIDTH, Math.ceil(currentTarget.offsetWidth) + 24),
            })
          }
        >
          {shown}
        </button>
      </h1>
    );
  }
  const save = () => {
    setEditing(undefined);
    const title = editing.text.trim();
    if (title && title !== meeting.title) void renameMeeting(meeting.id, title);
  };
  return (
    <Input
      compact
      // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just pressed the title
      autoFocus
      aria-label={t("renameTitle")}
      maxLength={LONGEST_TITLE}
      value={editing.text}
      style={{ width: editing.width }}
      onFocus={({ target }) => target.select()}
      onChange={({ target }) => setEditing({ ...editing, text: target.value })}
      onBlur={save}
      onKeyDown={(event) => {
        if (isComposing(event.nativeEvent)) return;
        staysHere.current = event.key === "Enter" || event.key === "Escape";
        if (event.key === "Enter") event.currentTarget.blur();
        if (event.key === "Escape") setEditing(undefined);
      }}
    />
  );
}
