import { type FocusEvent, type ReactNode, useCallback, useRef, useState } from "react";
import type { Unsaved } from "./unsaved.ts";
import { UnsavedChangesDialog } from "./unsaved-changes-dialog.tsx";

const FIELDS = "textarea, input:not([type=search])";

/** Holds whoever is about to leave words that aren't saved yet. */
export function useLeaveGuard() {
  const unsaved = useRef<Unsaved>(null);
  const field = useRef<HTMLElement>(null);
  const [pending, setPending] = useState<{ go: () => void }>();
  const [isAsked, setAsked] = useState(false);
  const [saving, setSaving] = useState(false);
  /** Grows with each discarded edit: the page begins anew. */
  const [discarded, setDiscarded] = useState(0);

  const register = useCallback((next: Unsaved) => {
    unsaved.current = next;
    return () => {
      if (unsaved.current === next) unsaved.current = null;
    };
  }, []);
  /** Goes at once, or as soon as the user has decided what becomes of the words. */
  const attempt = useCallback((go: () => void) => {
    if (!unsaved.current?.isDirty()) return go();
    setPending({ go });
    return setAsked(true);
  }, []);
  const saveAndGo = async () => {
    setSaving(true);
    const isSaved = (await unsaved.current?.save()) ?? true;
    setSaving(false);
    setAsked(false);
    // What couldn't be saved stands in its field, with the reason.
    if (isSaved) pending?.go();
  };
  const dialog: ReactNode = (
    <UnsavedChangesDialog
      open={isAsked}
      saving={saving}
      onSaveExit={() => void saveAndGo()}
      onDiscard={() => {
        setAsked(false);
        setDiscarded((count) => count + 1);
        pending?.go();
      }}
      onCancel={() => setAsked(false)}
      returnFocus={() => (field.current?.isConnected ? field.current : null)}
    />
  );
  const noteField = (event: FocusEvent<HTMLElement>) => {
    if (event.target.matches(FIELDS)) field.current = event.target;
  };
  return { attempt, register, discarded, dialog, noteField };
}
