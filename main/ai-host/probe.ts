import { isRecord } from "#shared/readers.ts";

/** Marks what we have written into another program's settings. */
export const MANAGED = "MORVANE_MANAGED";

export type HostProbe = {
  installed: boolean;
  registered: boolean;
  ours: boolean;
  command: string | null;
  /** It is ours, but in a form that isn't changed line by line. */
  reshaped: boolean;
  unreadable: boolean;
};
export const nothingThere: HostProbe = {
  installed: false,
  registered: false,
  ours: false,
  command: null,
  reshaped: false,
  unreadable: false,
};

export const isManaged = (entry: Record<string, unknown>): boolean =>
  isRecord(entry["env"]) && entry["env"][MANAGED] === "1";
export const commandOf = ({ command }: Record<string, unknown>): string | null =>
  typeof command === "string" ? command : null;
