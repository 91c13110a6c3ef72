import { existsSync } from "node:fs";
import { basename } from "node:path";
import type { Dialogs } from "../../services.ts";
import { textsFor, type InLanguages } from "./texts.ts";

type Texts = { message: (name: string) => string; detail: string; replace: string; keep: string };

const texts: InLanguages<Texts> = {
  en: {
    message: (name) => `“${name}” exists already`,
    detail: "If you replace it, what it holds now is gone.",
    replace: "Replace",
    keep: "Choose another name",
  },
  Hans: {
    message: (name) => `“${name}”已存在`,
    detail: "替换后，原有内容将无法恢复。",
    replace: "替换",
    keep: "换个名称",
  },
  Hant: {
    message: (name) => `「${name}」已存在`,
    detail: "取代後，原有內容將無法復原。",
    replace: "取代",
    keep: "換個名稱",
  },
};

/**
 * Asks for a place until the user has chosen one that is free or may be replaced. The systems' own dialogs ask about
 * that themselves; the browser's dialog on Linux takes an existing file without a word.
 */
export const saveDialog =
  (
    choosePlace: (name: string) => Promise<string | undefined>,
    message: Dialogs["message"],
    locale: string,
  ): Dialogs["save"] =>
  async ({ name, parent }) => {
    const { message: exists, detail, replace, keep } = textsFor(locale, texts);
    for (let offered = name; ;) {
      const path = await choosePlace(offered);
      if (path === undefined || process.platform !== "linux" || !existsSync(path)) return path;
      offered = basename(path);
      const question = { title: offered, message: exists(offered), detail, parent };
      const buttons = [replace, keep];
      if ((await message({ ...question, kind: "question", buttons, preferred: 1 })) === 0) return path;
    }
  };
