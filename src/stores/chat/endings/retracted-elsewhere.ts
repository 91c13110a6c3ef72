import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useChatStore } from "../store.ts";
import { removeRetractedSnapshotMessages } from "./retracted-turns.ts";

/**
 * What another window has taken back into the composer, or this one before a crash, leaves the conversations that are
 * here already. Runs once in every page.
 */
export function followRetractedTurns(): () => void {
  const life = new Scope();
  listen(life, window, "storage", ({ key }) => {
    if (key !== STORAGE_KEYS.retractedTurns) return;
    const { messagesByConv } = useChatStore.getState();
    const left = Object.entries(messagesByConv).flatMap(([convId, messages]) => {
      const others = removeRetractedSnapshotMessages(convId, messages);
      return others === messages ? [] : [[convId, others] as const];
    });
    if (left.length > 0) useChatStore.setState({ messagesByConv: { ...messagesByConv, ...Object.fromEntries(left) } });
  });
  return () => life.end();
}
