import { strFromU8, strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { deckOf } from "#sim/documents/deck.ts";
import { workbookOf } from "#sim/documents/workbook.ts";
import { zipOf } from "#sim/zip.ts";
import { applyParagraphRunDefaults, mergeParagraphDefaults } from "../deck/paragraph-defaults.ts";
import { hasPlainColours } from "../deck/plain-colours.ts";
import { DamagedFileError, FileTooLargeError } from "../whole-file/file-errors.ts";
import { localCellTexts } from "../workbook/cell-texts.ts";
import { getColumnLabel, getColumnWidth } from "../workbook/columns.ts";
import { readWorkbook } from "../workbook/read-workbook.ts";
import { parseXml, withoutOutsideParts, writeXml } from "./open-office-package.ts";
import { repack, unpack } from "./unpack.ts";

const bytesOf = (buffer: Uint8Array) => new Uint8Array(buffer);

test("a package can't unfold to more than it says, nor to more parts than are sound", () => {
  const lie = bytesOf(zipOf([{ name: "a", content: "x".repeat(100_000), declared: 10 }]));
  const unfolded = () => unpack(lie)["a"]?.length ?? 0;
  let length = 0;
  try {
    length = unfolded();
  } catch {
    // It may also be refused.
  }
  expect(length).toBeLessThanOrEqual(10);
  expect(() => unpack(bytesOf(zipOf([{ name: "a", content: "x" }])).subarray(0, 20))).toThrow(DamagedFileError);
  const many = Object.fromEntries(Array.from({ length: 4001 }, (_, at) => [`f${at}`, new Uint8Array()]));
  expect(() => unpack(zipSync(many))).toThrow(FileTooLargeError);
});

test.each([
  ['<a:srgbClr val="14586C"/>', true],
  ['<a:custClr name="Blue (primary)"><a:srgbClr val="14586C"/></a:custClr>', true],
  ["<a:custClr name='R&amp;D'></a:custClr>", true],
  ['<a:srgbClr val="000), url(//x)"/>', false],
  [`<a:srgbClr val="000 name='), url(//x) '"/>`, false],
  ['<a:srgbClr val="&#40;"/>', false],
  ['<a:srgbClr name="a" val="url(x)"/>', false],
])("whether each colour in %s is only a colour: %s", (xml, isPlain) => {
  expect(hasPlainColours({ "ppt/theme/theme1.xml": strToU8(`<a:x>${xml}</a:x>`) })).toBe(isPlain);
});

test("a document keeps the links of its words, and loses what would be fetched when it is shown", () => {
  const link = (id: string, type: string, target: string, more = "") =>
    `<Relationship Id="${id}" Type="http://x/${type}" Target="${target}"${more}/>`;
  const links = [
    link("1", "hyperlink", "https://example.com", ' TargetMode="External"'),
    link("2", "image", "https://example.com/a.png", ' TargetMode="Ext&#101;rnal"'),
    link("3", "image", "../media/a.png"),
    link("4", "image", "file:///etc/passwd"),
  ];
  const name = "ppt/slides/_rels/slide1.xml.rels";
  const parts = { [name]: strToU8(`<Relationships>${links.join("")}</Relationships>`), "_rels/b.rels": strToU8("<a") };
  const kept = withoutOutsideParts(parts);
  expect(Object.keys(kept)).toEqual([name]);
  expect([...strFromU8(kept[name]!).matchAll(/Id="(\d)"/g)].map(([, id]) => id)).toEqual(["1", "3"]);
});

/** Where the names of elements come from is written differently by each browser. */
const plain = (xml: string) => xml.replace(/ xmlns(:\w+)?="[^"]*"/g, "").replace(/<(\/?)a:/g, "<$1");

const DRAWING = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';
test("the looks of a paragraph go to its runs, unless they have their own", () => {
  const looks = '<a:pPr><a:defRPr sz="20" b="1"><a:solidFill>W</a:solidFill><a:latin/></a:defRPr></a:pPr>';
  const merged = (runs: string, properties = looks) => {
    const document = parseXml(strToU8(`<a:x ${DRAWING}><a:p>${properties}${runs}</a:p></a:x>`))!;
    const hasChanged = mergeParagraphDefaults(document);
    return [hasChanged, plain(strFromU8(writeXml(document))).replace(/^.*<\/pPr>|<\/p>.*$/g, "")];
  };
  expect(merged("<a:r><a:t>x</a:t></a:r>")).toEqual([
    true,
    '<r><rPr sz="20" b="1"><solidFill>W</solidFill><latin/></rPr><t>x</t></r>',
  ]);
  const own = '<a:r><a:rPr sz="9" b="0"><a:gradFill/><a:latin/></a:rPr></a:r>';
  expect(merged(own)).toEqual([false, plain(own)]);
  expect(merged("<a:r/>", "<a:pPr/>")[0]).toBe(false);
});

test("a presentation without such looks stays the same bytes", () => {
  const same = zipSync({ "ppt/slides/slide1.xml": strToU8("<a/>") }).slice().buffer;
  expect(applyParagraphRunDefaults(same)).toBe(same);
  const broken = new ArrayBuffer(8);
  expect(applyParagraphRunDefaults(broken)).toBe(broken);
  const deck = deckOf([{ title: "Dark", ground: "000000" }]).slice().buffer;
  const slide = strFromU8(unpack(new Uint8Array(applyParagraphRunDefaults(deck)))["ppt/slides/slide1.xml"]!);
  expect(plain(slide)).toContain('<rPr sz="3600"><solidFill><srgbClr val="FFFFFF"/></solidFill></rPr>');
});

test("of a sheet as much is shown as its limits let, and it is told when more is there", () => {
  const rows = (count: number, columns: number) =>
    Array.from({ length: count }, (_, at) => Array<number>(columns).fill(at));
  const read = (count: number, columns: number) => {
    const { sheets } = readWorkbook(bytesOf(workbookOf({ A: rows(count, columns), B: [["short"]] })), "en");
    return [sheets[0]?.rows.length, sheets[0]?.rows[0]?.length, ...sheets.map(({ truncated }) => truncated)];
  };
  expect([read(2000, 1), read(2001, 1), read(1, 201)]).toEqual([
    [2000, 1, false, false],
    [2000, 1, true, false],
    [1, 200, true, false],
  ]);
  expect([0, 25, 26, 701, 702].map(getColumnLabel)).toEqual(["A", "Z", "AA", "ZZ", "AAA"]);
  expect([getColumnWidth([[""]], 0), getColumnWidth([["a"]], 0), getColumnWidth([["x".repeat(999)]], 0)]).toEqual([
    88, 56, 320,
  ]);
});

test("points and commas that a format writes itself stay as they are, and only a number's marks are the reader's", () => {
  const german = localCellTexts("de", false);
  const cells: [format: string, value: number, text: string][] = [
    [String.raw`00\.00\.00`, 123_456, "12.34.56"],
    [String.raw`000\.0000`, 1_234_567, "123.4567"],
    ['"v1.5, "#,##0.0', 1234.5, "v1.5, 1.234,5"],
    ["[$Rs.-4009]#,##0.00", 1234.5, "Rs.1.234,50"],
    ["0.0%", 0.125, "12,5%"],
    ["0.00E+00", 12_345, "1,23E+04"],
    ["# ?/?", 1.5, "1 1/2"],
    ["mm:ss.0", 0.5123, "17:42.7"],
  ];
  expect(cells.map(([z, v]) => german({ t: "n", v, z }))).toEqual(cells.map(([, , text]) => text));
  // Some formats for days have no name in a workbook.
  expect(german({ t: "n", v: 45_720, w: "3/4/25" })).toBe("4.3.2025");
});

test("a sheet has the reader's dates and numbers, its errors, and formulas that nobody has worked out", () => {
  const march = { t: "n", v: 45_720.375 } as const;
  const row = [
    { ...march, z: "m/d/yy" },
    { ...march, z: "m/d/yy h:mm" },
    { ...march, z: "yyyy-mm-dd" },
    { t: "n", v: 1234.5, z: "#,##0.00" } as const,
    0.5,
    { t: "e", v: 0x17 } as const,
    { t: "n", v: 777, f: "SUM(B2:B9)" } as const,
    "v1.2",
  ];
  const parts = unpack(bytesOf(workbookOf({ A: [row] })));
  const sheet = "xl/worksheets/sheet1.xml";
  // As a script leaves it, which can't calculate.
  parts[sheet] = strToU8(strFromU8(parts[sheet]!).replace("<v>777</v>", "<v/>"));
  const read = (locale: string) => readWorkbook(repack(parts), locale).sheets[0]?.rows[0];
  const others = ["#REF!", "=SUM(B2:B9)", "v1.2"];
  expect(read("de")).toEqual(["4.3.2025", "4.3.2025 9:00", "2025-03-04", "1.234,50", "0,5", ...others]);
  expect(read("en-US")).toEqual(["3/4/2025", "3/4/2025 9:00", "2025-03-04", "1,234.50", "0.5", ...others]);
});
