import { list, readJson, record, text, whole } from "#shared/readers.ts";
import type { EditorModel } from "./editor-model.ts";

/** Other programs get the words. */
const TYPE = "application/x-morvane-references";
const copied = record({
  text: text(Infinity),
  references: list(record({ path: text(), offset: whole })),
});

/** Text with references, as it is cut or copied. */
export function copyReferences(clipboard: DataTransfer, model: EditorModel): void {
  clipboard.setData("text/plain", model.text);
  clipboard.setData(TYPE, JSON.stringify(model));
}

export const readReferences = (clipboard: DataTransfer): EditorModel | undefined =>
  readJson(clipboard.getData(TYPE), copied);
