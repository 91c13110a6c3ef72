import { read, utils, type WorkSheet } from "@e965/xlsx";
import { isPackage, repack, unpack } from "../package/unpack.ts";
import { MAX_COLS, MAX_ROWS, type Sheet, type Workbook } from "./limits.ts";

/** The cells of a workbook as they are displayed, up to the limits. One cell far away costs nothing. */
export function readWorkbook(bytes: Uint8Array<ArrayBuffer>): Workbook {
  const safe = isPackage(bytes) ? repack(unpack(bytes)) : bytes;
  const book = read(safe, { type: "array", sheetRows: MAX_ROWS + 1, dense: true, cellFormula: false, cellHTML: false });
  return { sheets: book.SheetNames.map((name) => ({ name, ...rowsOf(book.Sheets[name]) })) };
}

function rowsOf(sheet: WorkSheet | undefined): Omit<Sheet, "name"> {
  const used = sheet?.["!ref"];
  if (!used) return { rows: [], truncated: false };
  const { e: last } = utils.decode_range(used);
  const { e: lastOfAll } = utils.decode_range((sheet["!fullref"] as string | undefined) ?? used);
  const end = { r: Math.min(last.r, MAX_ROWS - 1), c: Math.min(last.c, MAX_COLS - 1) };
  const rows = utils.sheet_to_json<string[]>(sheet, {
    header: 1,
    raw: false,
    defval: "",
    blankrows: true,
    range: { s: { r: 0, c: 0 }, e: end },
  });
  return { rows: rows.map((row) => row.map(String)), truncated: lastOfAll.r >= MAX_ROWS || last.c >= MAX_COLS };
}
