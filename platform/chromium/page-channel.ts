import type { WindowModel } from "../common/window-model.ts";
import type { Appearance, Caller, Log } from "../shell.ts";
import type { PageCommand } from "./page-command.ts";
import type { FromPage, ToPage } from "./page-script.ts";
import type { PageServer } from "./page-server.ts";
import type { Parameters } from "./protocol.ts";

/** Longer answers cost the pipe more than a request of their own. */
const LONGEST_IN_PIPE = 50_000;

export type Surroundings = {
  origin: string;
  /** Name of the function that carries a page's texts. */
  binding: string;
  server: PageServer;
  log: Log;
  answer(channel: string, argument: unknown, caller: Caller): unknown;
  refuses(address: string, way: "navigation" | "new-window", window: WindowModel): void;
  appears(appearance: Appearance): void;
};

type Context = { id: number; origin: string; auxData?: { isDefault?: boolean; frameId?: string } };
type ConsoleCall = { executionContextId: number; args: { value?: unknown; objectId?: string }[] };

type Question = { channel: string; value?: unknown };
type Answer = { text: string } & ({ value: unknown } | { message: string });
type Shown = { caller: Caller; key: string; address: string; send: (message: ToPage) => void };

/**
 * Talks with the document that a window shows. Embedded frames of the same site get the same function for calling the
 * host, so a call counts only when it comes from the main frame's own world on the application's origin.
 */
export class PageChannel {
  readonly frame: string;
  readonly #window: WindowModel;
  readonly #around: Surroundings;
  readonly #command: PageCommand;
  #world: number | undefined;
  #shown: Shown | undefined;
  #address = "";

  constructor(window: WindowModel, around: Surroundings, frame: string, command: PageCommand) {
    this.#window = window;
    this.#around = around;
    this.frame = frame;
    this.#command = command;
  }

  get address(): string {
    return this.#address;
  }

  set address(address: string) {
    this.#address = address;
    if (this.#shown) this.#shown.address = address;
  }

  happened(method: string, params: Parameters): void {
    if (method === "Runtime.executionContextCreated") {
      const { id, origin, auxData } = params["context"] as Context;
      if (!auxData?.isDefault || auxData.frameId !== this.frame) return;
      this.#world = origin === this.#around.origin ? id : undefined;
      this.#shown = undefined;
    } else if (this.#world === undefined || params["executionContextId"] !== this.#world) {
      if (method !== "Runtime.bindingCalled") return;
      this.#around.log("warning", "[shell] refused a call that didn't come from the page of a window");
    } else if (method === "Runtime.consoleAPICalled" && !this.#shown) {
      const [name, key, receiver] = (params as ConsoleCall).args;
      if (name?.value === this.#around.binding && receiver?.objectId)
        this.#begin(String(key?.value), receiver.objectId);
    } else if (method === "Runtime.bindingCalled" && this.#shown) {
      this.#hear(JSON.parse(params["payload"] as string) as FromPage, this.#shown);
    }
  }

  #begin(key: string, receiver: string): void {
    const { server } = this.#around;
    let unsent: string[] = [];
    const sendAll = () => {
      if (!unsent.length) return;
      const call = {
        objectId: receiver,
        functionDeclaration: "function (texts) { this(texts); }",
        arguments: [{ value: `[${unsent.join()}]` }],
        returnByValue: true,
      };
      unsent = [];
      // Fails when the document is gone, and then nobody waits for it.
      this.#command("Runtime.callFunctionOn", call).catch(() => {});
    };
    // Events that are told in one go travel together. An answer ends the load: whoever asked must get to work with it
    // before the page hears of anything later.
    const send = (message: ToPage) => {
      unsent.push(JSON.stringify(message));
      if (message.kind !== "event") sendAll();
      else if (unsent.length === 1) queueMicrotask(sendAll);
    };
    const page = this.#window.pageBegins(
      () => shown.address,
      (channel, value) => send({ kind: "event", channel, value }),
    );
    const shown: Shown = { caller: { window: this.#window, page }, key, address: this.#address, send };
    this.#shown = shown;
    // The browser asks before an unload only where somebody has used the page.
    this.#command("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
    server.callers.give(key, shown.caller);
    server.questions.give(key, async (question) => {
      const { text } = await this.#ask(JSON.parse(question) as Question, shown.caller);
      return text;
    });
    page.life.add(() => {
      server.callers.forget(key);
      server.questions.forget(key);
      server.answers.forgetAll(`${key}/`);
    });
  }

  #hear(message: FromPage, from: Shown): void {
    if (message.kind === "refused") this.#around.refuses(message.address, message.way, this.#window);
    else if (message.kind === "appearance") this.#around.appears(message);
    else void this.#answer(message, from);
  }

  async #answer(question: Extract<FromPage, Question>, { caller, key, send }: Shown): Promise<void> {
    const { server, log } = this.#around;
    const answer = await this.#ask(question, caller);
    if (caller.page.life.ended) return;
    if (question.kind === "tell") {
      if ("message" in answer) log("error", `[shell] "${question.channel}" failed: ${answer.message}`);
      return;
    }
    const { id } = question;
    if ("message" in answer) send({ kind: "failed", id, message: answer.message });
    else if (answer.text.length <= LONGEST_IN_PIPE) send({ kind: "answer", id, value: answer.value });
    else {
      server.answers.give(`${key}/${id}`, answer.text);
      send({ kind: "long-answer", id });
    }
  }

  async #ask({ channel, value }: Question, caller: Caller): Promise<Answer> {
    try {
      const answer = await this.#around.answer(channel, value, caller);
      return { value: answer, text: JSON.stringify({ value: answer }) };
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      return { message, text: JSON.stringify({ message }) };
    }
  }
}
