import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { matching } from "#shared/readers.ts";

/** Where the memory of all accounts of this computer lies, below the user's data. */
export const memoryRoot = (folder: string): string => join(folder, "portable-memory");

export const accountId = matching(/^[a-zA-Z0-9_-]+$/, 200);

export const accountDir = (root: string, account: string): string => join(root, "accounts", account);
export const journalDir = (accountFolder: string): string => join(accountFolder, "journal");
export const exportDir = (accountFolder: string): string => join(accountFolder, "export");

export const MONTH_FOLDER = /^\d{4}-\d{2}$/;
export const DAY_FILE = /^\d{4}-\d{2}-\d{2}\.jsonl$/;

/** The local calendar day, as "2024-05-01". */
export function dayOf(time: number): string {
  const date = new Date(time);
  const two = (value: number) => String(value).padStart(2, "0");
  return `${String(date.getFullYear()).padStart(4, "0")}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

export const isDay = (date: unknown): date is string =>
  typeof date === "string" &&
  /^\d{4}-\d{2}-\d{2}$/.test(date) &&
  !Number.isNaN(Date.parse(date)) &&
  new Date(date).toISOString().startsWith(date);

export type DayPaths = { journal: string; export: string };

/** Undefined for a text that is no day. */
export function dayPaths(accountFolder: string, date: string): DayPaths | undefined {
  if (!isDay(date)) return undefined;
  const month = date.slice(0, 7);
  return {
    journal: join(journalDir(accountFolder), month, `${date}.jsonl`),
    export: join(exportDir(accountFolder), month, `${date}.md`),
  };
}

/** Nobody else on this computer may look into it. */
export async function privateFolder(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
}
