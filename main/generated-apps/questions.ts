import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { type AppQuestion, appQuestion, LONGEST_QUESTION } from "#shared/bridge/app-calls.ts";
import { readJson } from "#shared/readers.ts";

/** Where an app's page asks. */
export const ASK = "/@ask";
const LONGEST = 128 * 1024;

/** Tells the windows that show the app now. Null: the question with this number is over. */
type Tell = (id: string, question: AppQuestion | null) => void;

/**
 * The browser's own dialogs would stand before the whole window, again and again if an app wants it, so frames of apps have
 * none. Many apps ask with them before they delete something. They get others within their frame, and wait for the answer
 * to a request as they would for the dialog.
 */
export class AppQuestions {
  readonly #waiting = new Map<string, ServerResponse>();
  readonly #tellerFor: (origin: string) => Tell;

  constructor(tellerFor: (origin: string) => Tell) {
    this.#tellerFor = tellerFor;
  }

  async ask(origin: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const question = readJson(await shortText(request).catch(() => ""), appQuestion);
    if (!question || response.destroyed) {
      response.destroy();
      return;
    }
    const id = randomUUID();
    const tell = this.#tellerFor(origin);
    this.#waiting.set(id, response);
    // Answered, or the app's page has gone.
    response.on("close", () => {
      this.#waiting.delete(id);
      tell(id, null);
    });
    tell(id, question);
  }

  answer(id: string, value: string | null): void {
    const response = this.#waiting.get(id);
    response?.writeHead(200, { "content-type": "application/json", "cache-control": "no-store" });
    response?.end(JSON.stringify(value));
  }
}

/** Empty when there is more of it than anybody would read. */
async function shortText(request: IncomingMessage): Promise<string> {
  let text = "";
  for await (const piece of request.setEncoding("utf8")) {
    text += piece as string;
    if (text.length > LONGEST) return "";
  }
  return text;
}

type Sent = {
  open(method: string, address: string, later: boolean): void;
  send(body: string): void;
  responseText: string;
};
type Page = {
  origin: string;
  XMLHttpRequest: new () => Sent;
  alert: (text?: unknown) => void;
  confirm: (text?: unknown) => boolean;
  prompt: (text?: unknown, value?: unknown) => string | null;
};

/** It travels as text, so it uses only its arguments and what a page's world has. */
function askWithin(page: Page, app: string, path: string, longest: number): void {
  const { XMLHttpRequest, origin } = page;
  // What it shows of others has nobody to ask.
  if (origin !== app) return;
  const ask = (kind: string, text: unknown, value: unknown = ""): string | null => {
    const [shown, given] = [text, value].map((words) => String(words).slice(0, longest).toWellFormed());
    try {
      const request = new XMLHttpRequest();
      request.open("POST", origin + path, false);
      request.send(JSON.stringify({ kind, text: shown, value: given }));
      return JSON.parse(request.responseText) as string | null;
    } catch {
      // A page that is on its way out asks nothing any more.
      return null;
    }
  };
  page.alert = (text = "") => void ask("alert", text);
  page.confirm = (text = "") => ask("confirm", text) !== null;
  page.prompt = (text = "", value = "") => ask("prompt", text, value);
}

/** Runs at the start of every page of the app with this origin. */
export const questionScript = (app: string): string =>
  `(${askWithin.toString()})(window, ${JSON.stringify(app)}, ${JSON.stringify(ASK)}, ${LONGEST_QUESTION});`;
