import type { Shell, ShellWindow } from "#platform/shell.ts";
import type { Quit } from "./quit.ts";

type Texts = { title: string; message: string; detail: string; confirm: string };

const notSaved: Record<string, Texts> = {
  en: {
    title: "Couldn't restart yet",
    message: "Your latest memory records aren't saved yet",
    detail: "Wait a moment and try again. Nothing is lost as long as the application stays open.",
    confirm: "OK",
  },
  "zh-CN": {
    title: "暂时无法重启",
    message: "最近的记忆记录尚未保存完毕",
    detail: "请稍后再试。只要应用保持打开，就不会丢失任何内容。",
    confirm: "知道了",
  },
  "zh-TW": {
    title: "暫時無法重新啟動",
    message: "最近的記憶記錄尚未儲存完畢",
    detail: "請稍後再試。只要應用程式保持開啟，就不會遺失任何內容。",
    confirm: "知道了",
  },
};

/** Texts in the language of a system locale such as "zh_HK" or "pt-BR"; English where there are none. */
export function blockedCopy(locale: string): Texts {
  const tag = locale.replaceAll("_", "-").toLowerCase();
  let language = tag.split("-", 1)[0] ?? "";
  if (["zh-tw", "zh-hk"].includes(tag) || tag.startsWith("zh-hant")) language = "zh-TW";
  else if (["zh", "zh-cn", "zh-sg"].includes(tag) || tag.startsWith("zh-hans")) language = "zh-CN";
  return (Object.hasOwn(notSaved, language) && notSaved[language]) || (notSaved["en"] as Texts);
}

/** What must be written before the application may end, and goes on when it doesn't end after all. */
export type QuitPreparation = {
  /** False when it isn't certain that everything is written. */
  prepare: () => Promise<boolean>;
  cancel: () => Promise<void>;
};

/** Starts the application again without losing what runs or waits to be written. */
export class Relaunch {
  readonly #shell: Shell;
  readonly #quit: Quit;
  readonly #locale: string;
  readonly #transfers: (() => number)[] = [];
  readonly #preparations: QuitPreparation[] = [];

  constructor(shell: Shell, quit: Quit, locale: string) {
    this.#shell = shell;
    this.#quit = quit;
    this.#locale = locale;
  }

  /** Counts work that a restart would interrupt. */
  countTransfers(running: () => number): void {
    this.#transfers.push(running);
  }

  runningTransfers(): number {
    return this.#transfers.reduce((total, count) => total + count(), 0);
  }

  prepareWith(preparation: QuitPreparation): void {
    this.#preparations.push(preparation);
  }

  /** Asked by the page. False when something keeps the application running; the user has then read why. */
  async request(parent: ShellWindow | undefined): Promise<boolean> {
    const running = this.runningTransfers();
    if (running === 0) return this.relaunch(parent);
    await this.#warn(parent, {
      title: "暂时无法重启",
      message: `还有 ${running} 个传输任务正在进行`,
      detail: "请等待任务完成，或先暂停/取消任务后再重启应用以应用界面更新。",
      confirm: "知道了",
    });
    return false;
  }

  async relaunch(parent: ShellWindow | undefined): Promise<boolean> {
    return this.endWith(parent, () => this.#shell.startAgainAfterEnd());
  }

  /** Ends the application once everything is written, and does one more thing when nothing can refuse any more. */
  async endWith(parent: ShellWindow | undefined, last: () => void): Promise<boolean> {
    const answers = await Promise.all(this.#preparations.map(({ prepare }) => prepare()));
    const prepared = this.#preparations.filter((_, at) => answers[at]);
    const goOn = () => Promise.all(prepared.map(({ cancel }) => cancel()));
    if (prepared.length < answers.length) {
      await goOn();
      await this.#warn(parent, blockedCopy(this.#locale));
      return false;
    }
    const off = this.#shell.on("will-quit", last);
    if (await this.#quit.ask()) return true;
    off();
    await goOn();
    return false;
  }

  async #warn(parent: ShellWindow | undefined, { title, message, detail, confirm }: Texts): Promise<void> {
    const question = { kind: "warning", title, message, detail, buttons: [confirm] } as const;
    await this.#shell.dialogs.message({ ...question, parent: parent?.closed ? undefined : parent });
  }
}
