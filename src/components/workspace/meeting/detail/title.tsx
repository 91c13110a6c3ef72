import { useRef, useState } from "react";
import { cut } from "#shared/cut.ts";
import { endingKey } from "#src/components/ui/ending-key.ts";
import { Input } from "#src/components/ui/input.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { renameMeeting } from "#src/stores/meetings/list/changes.ts";
import { untitledLabel } from "../list/untitled.ts";

const LONGEST_TITLE = 100;
const LEAST_WIDTH = 180;

/** A press on the title changes it. */
export function MeetingTitle({ meeting }: { meeting: Meeting }) {
  const { t } = useTranslation("meeting");
  const client = useLocalServerClient();
  const [editing, setEditing] = useState<{ text: string; before: string; width: number }>();
  /** Who ends it by a key stays where they were. */
  const staysHere = useRef(false);
  /** What the device hasn't taken yet. After a failure, the next press goes on with it. */
  const written = useRef<string>(undefined);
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
          onClick={({ currentTarget }) => {
            const before = cut(meeting.title, LONGEST_TITLE);
            const width = Math.max(LEAST_WIDTH, Math.ceil(currentTarget.offsetWidth) + 24);
            setEditing({ text: written.current ?? before, before, width });
          }}
        >
          {shown}
        </button>
      </h1>
    );
  }
  const save = async () => {
    setEditing(undefined);
    const title = editing.text.trim();
    // Who changed nothing keeps whatever title it has got meanwhile.
    const isNew = title !== "" && title !== editing.before.trim();
    written.current = isNew ? title : undefined;
    if (isNew && (await renameMeeting(meeting.id, title)) && written.current === title) written.current = undefined;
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
      onBlur={() => void save()}
      onKeyDown={(event) => {
        const ending = endingKey(event);
        staysHere.current = ending !== undefined;
        if (ending === "keep") event.currentTarget.blur();
        if (ending !== "drop") return;
        written.current = undefined;
        setEditing(undefined);
      }}
    />
  );
}
