import type { ChooseQuestion, FileKind } from "../../services.ts";
import type { PageCommand } from "../page-command.ts";

type Handle = { result: { objectId?: string } };
type Members = { result: { name: string; value?: { objectId?: string } }[] };

// The part of a page's world that is used below.
type Input = {
  type: string;
  multiple: boolean;
  accept: string;
  files: Iterable<object>;
  addEventListener(name: string, listener: () => void): void;
  click(): void;
};
declare const document: { createElement(name: "input"): Input };

function askForFiles(multiple: boolean, accept: string): Promise<object[]> {
  const input = document.createElement("input");
  Object.assign(input, { type: "file", multiple, accept });
  return new Promise((resolve) => {
    input.addEventListener("change", () => resolve([...input.files]));
    input.addEventListener("cancel", () => resolve([]));
    input.click();
  });
}

/** The browser opens its file dialog only for a page, and only the debugger learns the real paths. */
export async function chooseFiles({ what, kinds = [] }: ChooseQuestion, command: PageCommand): Promise<string[]> {
  const { result: files } = await command<Handle>("Runtime.evaluate", {
    expression: `(${askForFiles.toString()})(${what === "files"}, ${JSON.stringify(acceptOf(kinds))})`,
    userGesture: true,
    awaitPromise: true,
  });
  const { result: members } = await command<Members>("Runtime.getProperties", {
    objectId: files.objectId,
    ownProperties: true,
  });
  const chosen = members.filter(({ name }) => /^\d+$/.test(name));
  const infos = await Promise.all(
    chosen.map(({ value }) => command<{ path: string }>("DOM.getFileInfo", { objectId: value?.objectId })),
  );
  return infos.map(({ path }) => path);
}

const acceptOf = (kinds: readonly FileKind[]): string =>
  kinds.flatMap(({ endings }) => endings.map((ending) => `.${ending}`)).join(",");
