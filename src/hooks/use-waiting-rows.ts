import { useEffect, useEffectEvent } from "react";
import { letWait, type Waiting } from "#src/utils/waiting.ts";

type Row = Pick<Waiting, "id" | "kind" | "onChoose"> & { text: string };

/** Keeps these rows in the rail for as long as they are true, and the component is there. */
export function useWaitingRows(rows: readonly Row[]): void {
  const choose = useEffectEvent((id: string) => rows.find((row) => row.id === id)?.onChoose());
  const put = useEffectEvent((_shown: string) =>
    rows.map(({ id, kind, text }) => letWait({ id, kind, says: () => text, onChoose: () => choose(id) })),
  );
  const shown = rows.map(({ id, text }) => `${id} ${text}`).join("\n");
  useEffect(() => {
    const ends = put(shown);
    return () => ends.forEach((end) => end());
  }, [shown]);
}
