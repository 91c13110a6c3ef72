import { create } from "zustand";
import { waitingRow } from "./notices.ts";

/** What may wait for the user, the most pressing first. */
export const WAITING_KINDS = ["recording", "trouble", "device", "update", "rent"] as const;

/** Something that waits for the user's decision, until it is answered or no longer true. */
export type Waiting = {
  id: string;
  kind: (typeof WAITING_KINDS)[number];
  /** What it is, in the language of the moment; a name comes last, where it may be cut. */
  says: () => string;
  /** Leads to where one decides. */
  onChoose: () => void;
};

const rankOf = ({ kind }: Waiting) => WAITING_KINDS.indexOf(kind);

/** The rail's rows for it, in their order. */
export const useWaiting = create<{ rows: readonly Waiting[] }>(() => ({ rows: [] }));

/** Adds a row, or changes the one with its id. The result takes this row back, but not what has taken its place. */
export function letWait(row: Waiting): () => void {
  useWaiting.setState(({ rows }) => {
    const isThere = rows.some(({ id }) => id === row.id);
    const next = isThere ? rows.map((one) => (one.id === row.id ? row : one)) : [...rows, row];
    return { rows: next.toSorted((one, other) => rankOf(one) - rankOf(other)) };
  });
  return () => keepRows((one) => one !== row);
}

waitingRow.forget = (id) => keepRows((row) => row.id !== id);

function keepRows(isKept: (row: Waiting) => boolean): void {
  const { rows } = useWaiting.getState();
  if (!rows.every(isKept)) useWaiting.setState({ rows: rows.filter(isKept) });
}

/** A small window and the pages before the workspace have no rail. */
export const hasRail = (): boolean => document.querySelector("[data-workspace-rail]") !== null;
