import { open, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { accountDir, dayPaths, exportDir, isDay, MONTH_FOLDER } from "../journal/places.ts";
import { activeSession } from "./grant.ts";

export type DayView = { date: string; account: string; bytes: number };

/** The only way to the data. */
export type MemoryDaySource = {
  listDays(): Promise<DayView[]>;
  /** At least the last `limit` bytes; empty when it can't be read. */
  readDay(view: DayView, limit: number): Promise<string>;
  /** Null when nobody's days may be read. */
  authorizationKey(): Promise<string | null>;
};

/** The readable days of the account that the running application has granted. */
export const exportedDays = (root: string): MemoryDaySource => ({
  authorizationKey: async () => (await activeSession(root))?.key ?? null,
  async listDays() {
    const session = await activeSession(root);
    if (!session) return [];
    const folder = exportDir(accountDir(root, session.account));
    const months = (await readdir(folder).catch(() => [])).filter((name) => MONTH_FOLDER.test(name));
    const names = await Promise.all(months.map((month) => readdir(join(folder, month)).catch(() => [])));
    const dates = names
      .flat()
      .flatMap((name) => (name.endsWith(".md") && isDay(name.slice(0, -3)) ? [name.slice(0, -3)] : []));
    const views = await Promise.all(
      dates.map(async (date) => {
        const found = await stat(pathOf(root, session.account, date)).catch(() => undefined);
        return found ? [{ date, account: session.account, bytes: found.size }] : [];
      }),
    );
    return views.flat();
  },
  async readDay({ date, account }, limit) {
    try {
      await using file = await open(pathOf(root, account, date), "r");
      const { size } = await file.stat();
      const from = Math.max(0, size - limit - 1);
      const { buffer, bytesRead } = await file.read(Buffer.alloc(size - from), 0, size - from, from);
      return buffer.toString("utf8", 0, bytesRead);
    } catch {
      return "";
    }
  },
});

const pathOf = (root: string, account: string, date: string) => dayPaths(accountDir(root, account), date)?.export ?? "";
