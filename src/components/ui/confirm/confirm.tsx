import { createContext, type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { laterModule } from "#src/hooks/later-module.ts";
import type { ConfirmDialogProps } from "./confirm-dialog.tsx";
import { type ConfirmOptions, ConfirmQueue } from "./confirm-queue.ts";

export type { ConfirmOptions } from "./confirm-queue.ts";
/** Resolves true only when the user said yes. */
export type Confirm = (options: ConfirmOptions) => Promise<boolean>;

const useConfirmDialog = laterModule(() => import("./confirm-dialog.tsx"));
const ConfirmContext = createContext<ConfirmQueue | null>(null);

/** Draws the questions that the pages below it ask. */
export function ConfirmProvider({ children }: { children: ReactNode }) {
  const [queue] = useState(() => new ConfirmQueue());
  const shown = useSyncExternalStore(queue.subscribe, queue.shown);
  return (
    <ConfirmContext value={queue}>
      {children}
      {shown && (
        <Asked
          key={shown.question.id}
          open={shown.open}
          question={shown.question}
          onAnswer={(yes) => queue.answer(shown.question, yes)}
        />
      )}
    </ConfirmContext>
  );
}

function Asked(props: ConfirmDialogProps) {
  const dialog = useConfirmDialog();
  return dialog && <dialog.ConfirmDialog {...props} />;
}

/** Asks the user, or nothing where no `ConfirmProvider` stands above. */
export function useOptionalConfirm(): Confirm | null {
  const queue = useContext(ConfirmContext);
  const [owner] = useState(() => ({}));
  useEffect(() => () => queue?.cancel(owner), [queue, owner]);
  return useMemo(() => queue && ((options) => queue.ask(owner, options)), [queue, owner]);
}

export function useConfirm(): Confirm {
  const confirm = useOptionalConfirm();
  if (!confirm) throw new Error("useConfirm needs a ConfirmProvider above it");
  return confirm;
}

/** Answers all open questions with no, for when the user is led away from what they are about. */
export function useDeclineAll(): () => void {
  const queue = useContext(ConfirmContext);
  return () => queue?.cancel();
}
