import { randomUUID } from "node:crypto";
import { finite } from "#shared/readers.ts";
import { plainLooks, WindowModel } from "../common/window-model.ts";
import { centredIn, primaryDisplay } from "../displays.ts";
import type { MessageQuestion } from "../services.ts";
import type { Display, Log } from "../shell.ts";
import type { ChromiumShell } from "./chromium-shell.ts";
import type { WindowSurroundings } from "./chromium-window.ts";
import { askInPage, messagePage } from "./message-page.ts";
import { pageScript } from "./page-script.ts";
import { ANSWERS_PATH } from "./page-server.ts";

const WIDTH = 440;
const FIRST_HEIGHT = 180;
const PATH = "/@shell/questions/";

type Surroundings = {
  chromium: ChromiumShell;
  displays: () => readonly Display[];
  around: WindowSurroundings;
  locale: string;
  log: Log;
};

/** Questions in small windows of their own, that stand before the window they belong to. */
export class Questions {
  readonly #asked = new Map<string, MessageQuestion>();
  readonly #here: Surroundings;

  constructor(here: Surroundings) {
    this.#here = here;
  }

  /** The page of a question, when the request is for one. */
  pageFor({ url }: Request): Response | undefined {
    const { pathname } = new URL(url);
    if (!pathname.startsWith(PATH)) return undefined;
    const question = this.#asked.get(pathname.slice(PATH.length));
    if (!question) return new Response(null, { status: 404 });
    return new Response(messagePage(question, this.#here.locale), {
      headers: { "content-type": "text/html; charset=utf-8" },
    });
  }

  ask(question: MessageQuestion): Promise<number> {
    const { chromium, displays, around, log } = this.#here;
    const { parent, cancel = question.buttons.length - 1 } = question;
    const { origin, binding } = around;
    const id = randomUUID();
    const size = { width: WIDTH, height: FIRST_HEIGHT };
    const window = new WindowModel({
      id: 0,
      role: "question",
      bounds: centredIn(parent?.state.bounds ?? primaryDisplay(displays()).workArea, size),
      visible: false,
      looks: { ...plainLooks, title: question.title, resizable: false, maximizable: false, minimizable: false },
      origin,
      displays,
      log,
    });
    const answer = Promise.withResolvers<number>();
    const settle = (button: number) => {
      answer.resolve(button);
      window.destroy();
    };
    const fit = (missing: unknown) => {
      const more = finite(missing) ?? 0;
      if (more !== 0) window.setBounds({ height: window.state.normalBounds.height + more });
      window.show();
    };
    this.#asked.set(id, question);
    const ends = [
      window.on("closed", () => {
        for (const end of ends) end();
        this.#asked.delete(id);
        answer.resolve(cancel);
      }),
      // Nothing else in the application goes on before the answer.
      parent?.on("state", ({ now, before }) => {
        if (now.focused && !before.focused) window.focus();
      }) ?? (() => {}),
      parent?.on("closed", () => settle(cancel)) ?? (() => {}),
    ];
    const driver = chromium.open(
      window,
      {
        ...around,
        scriptFor: () =>
          pageScript(
            { origin, binding, path: ANSWERS_PATH, start: undefined },
            `(${askInPage.toString()})(shellPort);`,
          ),
        mayNavigate: () => false,
        refuses: () => {},
        answer: (channel, value) => {
          if (channel === "missing-height") fit(value);
          else settle(channel === "chosen" ? (finite(value) ?? cancel) : cancel);
        },
      },
      `${origin}${PATH}${id}`,
      undefined,
    );
    window.drivenBy(driver);
    return answer.promise;
  }
}
