import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { createWindowedTextReader } from "../reading/windowed-reader.ts";
import { asLetters, computeColWidths, createCsvRowReader, delimiterOf, readCsvRows } from "./csv-rows.ts";

test.each([
  [
    'a,"b ""c"", d",e\r\n1,2,3',
    [
      ["a", 'b "c", d', "e"],
      ["1", "2", "3"],
    ],
  ],
  ['x,"b"c,\ny', [["x", "bc", ""], ["y"]]],
  ["a\r\rb\n,,\nc", [["a"], ["b"], ["c"]]],
  ['a,"open\nto the end', [["a", "open\nto the end"]]],
  ["\uFEFFa,\uFEFFb", [["a", "\uFEFFb"]]],
])("%j has the rows %j", (text, rows) => {
  expect(createCsvRowReader(text, ",").read(99)).toEqual(rows);
});

test("rows are whole wherever a file was cut, and no row waits for all of it", async () => {
  const { client, files } = await clientForTest();
  const text = Array.from({ length: 40 }, (_, at) => `${at},"Zeile ü\r\n""${at}""",x\r\n`).join("");
  await writeFile(join(files, "a.csv"), text);
  const whole = createCsvRowReader(text, ",").read(99);
  for (const window of [17, 64]) {
    const file = createWindowedTextReader(client, "/a.csv", text.length, window);
    const { signal } = new AbortController();
    const session = { rows: createCsvRowReader("", ",", false), file, signal, loadedBytes: 0, truncated: false };
    const first = await readCsvRows(session, 2);
    expect(first).toEqual(whole.slice(0, 2));
    expect(session.loadedBytes).toBeLessThan(150);
    expect([...first, ...(await readCsvRows(session, 99))]).toEqual(whole);
  }
});

test("a part of the file that comes only at the second try costs no row", async () => {
  let tries = 0;
  const file = {
    done: true,
    next: async () => {
      if (tries++ === 0) throw new Error("the device is away");
      return { text: "d\ne", complete: true, truncated: false, loadedBytes: 9 };
    },
  };
  const { signal } = new AbortController();
  const rows = createCsvRowReader("a\nb\nc", ",", false);
  const session = { rows, file, signal, loadedBytes: 0, truncated: false };
  await expect(readCsvRows(session, 99)).rejects.toThrow("the device is away");
  expect(await readCsvRows(session, 3)).toEqual([["a"], ["b"], ["cd"]]);
  expect(await readCsvRows(session, 99)).toEqual([["e"]]);
});

test("columns are as wide as their first cells need", () => {
  expect(computeColWidths(["a", "b"], [["", "x".repeat(20), "c"], ["y".repeat(999)]])).toEqual([360, 176, 56]);
  // A Chinese character is as wide as two letters.
  expect(computeColWidths(asLetters(["订单编号"]), [])).toEqual(computeColWidths(["x".repeat(8)], []));
  expect([delimiterOf("a.csv", '"a;b";c;d\n'), delimiterOf("a.tsv", "a,b"), delimiterOf("a.csv", "word")]).toEqual([
    ";",
    "\t",
    ",",
  ]);
});
