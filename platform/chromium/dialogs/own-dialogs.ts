import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { PagePort } from "#shared/page-port.ts";
import { plainLooks, WindowModel } from "../../common/window-model.ts";
import { broughtInto, centredIn, displayOf, primaryDisplay } from "../../displays.ts";
import type { Display, Log, ShellWindow, Size } from "../../shell.ts";
import type { ChromiumShell } from "../chromium-shell.ts";
import type { WindowSurroundings } from "../chromium-window.ts";
import { pageScript } from "../page-script.ts";
import { ANSWERS_PATH } from "../page-server.ts";
import { FONT } from "./look.ts";

const PATH = "/@shell/dialogs/";

const readFont = () =>
  readFileSync(
    createRequire(import.meta.url).resolve("@fontsource-variable/inter/files/inter-latin-wght-normal.woff2"),
  );

type Surroundings = {
  chromium: ChromiumShell;
  displays: () => readonly Display[];
  around: WindowSurroundings;
  locale: string;
  log: Log;
};

type OwnDialog = {
  title: string;
  size: Size;
  /** Without one the dialog keeps its size. */
  leastSize?: Size;
  parent: ShellWindow | undefined;
  html: string;
  /** Runs in the page, and travels as text: it uses only its arguments and what a page's world has. */
  script: (port: PagePort, given: never) => void;
  given?: unknown;
  /** What the page asks and tells. The window is out of sight until it is shown here. */
  answer(channel: string, value: unknown, window: WindowModel): unknown;
  /** The window is gone, whoever closed it. */
  closed(): void;
};

/** Dialogs that the shell draws itself: small windows of their own, before the window that they belong to. */
export class OwnDialogs {
  /** The language that they speak. */
  locale: string;
  readonly #pages = new Map<string, string>();
  readonly #here: Surroundings;

  constructor(here: Surroundings) {
    this.#here = here;
    this.locale = here.locale;
  }

  /** The page of a dialog, when the request is for one. */
  pageFor({ url }: Request): Response | undefined {
    const { pathname } = new URL(url);
    if (!pathname.startsWith(PATH)) return undefined;
    if (pathname === PATH + FONT) return new Response(readFont(), { headers: { "content-type": "font/woff2" } });
    const page = this.#pages.get(pathname.slice(PATH.length));
    if (page === undefined) return new Response(null, { status: 404 });
    return new Response(page, { headers: { "content-type": "text/html; charset=utf-8" } });
  }

  /** By how much a dialog needs more room, because the user has made the application's pages larger. */
  async zoom(parent: ShellWindow | undefined): Promise<number> {
    const zoom = this.#here.chromium.windowFor(parent)?.zoom();
    return (await zoom?.catch(() => undefined)) ?? 1;
  }

  open(dialog: OwnDialog): WindowModel {
    const { chromium, displays, around, log } = this.#here;
    const { title, size, leastSize, parent, script, given } = dialog;
    const { origin, binding } = around;
    const id = randomUUID();
    const looks = { ...plainLooks, title, minimizable: false, maximizable: false, resizable: leastSize !== undefined };
    const place = centredIn(parent?.state.bounds ?? primaryDisplay(displays()).workArea, size);
    const window = new WindowModel({
      id: 0,
      role: "dialog",
      // The window before which it stands may lie beside the screen for the most part.
      bounds: broughtInto(displayOf(displays(), place).workArea, place),
      visible: false,
      looks: leastSize ? { ...looks, leastSize } : looks,
      origin,
      displays,
      log,
    });
    this.#pages.set(id, dialog.html);
    const ends = [
      window.on("closed", () => {
        for (const end of ends) end?.();
        this.#pages.delete(id);
        dialog.closed();
      }),
      // Nothing else in the application goes on before the answer.
      parent?.on("state", ({ now, before }) => {
        if (now.focused && !before.focused) window.focus();
      }),
      parent?.on("closed", () => window.destroy()),
    ];
    const driver = chromium.open(
      window,
      {
        ...around,
        scriptFor: () =>
          pageScript(
            { origin, binding, path: ANSWERS_PATH, start: undefined },
            `(${script.toString()})(shellPort, ${JSON.stringify(given)});`,
          ),
        mayNavigate: () => false,
        refuses: () => {},
        answer: (channel, value) => dialog.answer(channel, value, window),
      },
      `${origin}${PATH}${id}`,
      undefined,
    );
    window.drivenBy(driver);
    return window;
  }
}
