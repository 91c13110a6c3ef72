import { tellFailure } from "../whole-file/file-errors.ts";
import type { WorkbookQuestion } from "./limits.ts";
import { readWorkbook } from "./read-workbook.ts";

/** Reads workbooks beside the page: a large one takes seconds. */
addEventListener("message", ({ data }: MessageEvent<WorkbookQuestion>) => {
  try {
    postMessage(readWorkbook(data.bytes, data.locale));
  } catch (error) {
    postMessage(tellFailure(error));
  }
});
