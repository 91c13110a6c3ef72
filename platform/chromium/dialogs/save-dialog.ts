import { existsSync } from "node:fs";
import { basename } from "node:path";
import { fillText, hostTexts } from "#shared/host-texts/host-texts.ts";
import type { Dialogs } from "../../services.ts";

/**
 * Asks for a place until the user has chosen one that is free or may be replaced. The systems' own dialogs ask about
 * that themselves; the browser's dialog on Linux takes an existing file without a word.
 */
export const saveDialog =
  (
    choosePlace: (name: string) => Promise<string | undefined>,
    message: Dialogs["message"],
    locale: () => string,
  ): Dialogs["save"] =>
  async ({ name, parent }) => {
    const { exists, detail, replace, keep } = hostTexts(locale()).save;
    for (let offered = name; ;) {
      const path = await choosePlace(offered);
      if (path === undefined || process.platform !== "linux" || !existsSync(path)) return path;
      offered = basename(path);
      const question = { title: offered, message: fillText(exists, { name: offered }), detail, parent };
      const buttons = [replace, keep];
      if ((await message({ ...question, kind: "question", buttons, preferred: 1, cautious: true })) === 0) return path;
    }
  };
