import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { read, utils } from "@e965/xlsx";
import { strFromU8, unzipSync } from "fflate";
import { BoundedMap } from "#shared/bounded-map.ts";

type Made = { text: string; pages?: number };

const pageMark = (page: number) => `<!-- page:${page} -->\n`;
const unescaped = (text: string) =>
  text.replace(
    /&(lt|gt|quot|apos|amp);/g,
    (_, name: string) => ({ lt: "<", gt: ">", quot: '"', apos: "'" })[name] ?? "&",
  );

/** The words of each paragraph of a part, by the names of the elements that hold them. */
const paragraphsOf = (part: Uint8Array, paragraph: string, words: string): string[] =>
  [...strFromU8(part).matchAll(new RegExp(`<${paragraph}[ >].*?</${paragraph}>`, "gs"))]
    .map(([own]) =>
      [...own.matchAll(new RegExp(`<${words}(?: [^>]*)?>([^<]*)`, "g"))]
        .map(([, text = ""]) => unescaped(text))
        .join(""),
    )
    .filter(Boolean);

const cell = (value: string | undefined) => (value ?? "").replaceAll("|", "\\\\|").replaceAll("\n", " ");
function tableOf(rows: string[][]): string {
  const columns = Math.max(0, ...rows.map(({ length }) => length));
  const line = (row: string[]) => `|${Array.from({ length: columns }, (_, at) => ` ${cell(row[at])} `).join("|")}|`;
  const [header = [], ...others] = rows;
  return columns ? [line(header), `|${" - |".repeat(columns)}`, ...others.map(line)].join("\n") : "";
}

async function pdfText(bytes: Uint8Array): Promise<Made> {
  const { getDocument, VerbosityLevel } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const task = getDocument({ data: new Uint8Array(bytes), verbosity: VerbosityLevel.ERRORS });
  const pdf = await task.promise;
  const pages: string[] = [];
  for (let at = 1; at <= pdf.numPages; at++) {
    const { items } = await (await pdf.getPage(at)).getTextContent();
    const words = items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n\n" : "") : ""));
    pages.push(`${pageMark(at)}${words.join("")}`);
  }
  await task.destroy();
  return { text: pages.join("\n\n"), pages: pages.length };
}

const MAKERS: Record<string, (bytes: Buffer) => Made | Promise<Made>> = {
  ".txt": (bytes) => ({ text: bytes.toString() }),
  ".md": (bytes) => ({ text: bytes.toString() }),
  ".html": (bytes) => ({
    text: bytes
      .toString()
      .replace(/<(script|style).*?<\/\1>/gs, "")
      .replace(/<[^>]*>/g, "\n"),
  }),
  ".pdf": pdfText,
  ".docx": (bytes) => {
    const part = unzipSync(bytes)["word/document.xml"];
    return { text: part ? paragraphsOf(part, "w:p", "w:t").join("\n\n") : "" };
  },
  ".pptx": (bytes) => {
    const parts = unzipSync(bytes);
    const slides = Object.keys(parts)
      .flatMap((name) => /^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1] ?? [])
      .map(Number)
      .toSorted((a, b) => a - b);
    const texts = slides.map(
      (number, at) =>
        pageMark(at + 1) + paragraphsOf(parts[`ppt/slides/slide${number}.xml`]!, "a:p", "a:t").join("\n\n"),
    );
    return { text: texts.join("\n\n"), pages: slides.length };
  },
  ".xlsx": tables,
  ".csv": tables,
};

function tables(bytes: Buffer): Made {
  const book = read(bytes, { type: "buffer", sheetRows: 5000 });
  const sheets = book.SheetNames.map((name, at) => {
    const rows = utils.sheet_to_json<string[]>(book.Sheets[name]!, { header: 1, raw: false });
    return `${pageMark(at + 1)}## ${name}\n\n${tableOf(rows)}`;
  });
  return { text: sheets.join("\n\n"), pages: sheets.length };
}

const known = new BoundedMap<string, Promise<Made>>(20);

/** What a device has read in a document: its text, or why there is none. */
export async function textOf(file: string): Promise<Made | "unsupported"> {
  const make = MAKERS[extname(file).toLowerCase()];
  if (!make) return "unsupported";
  const { size, mtimeMs } = await stat(file);
  const key = `${file} ${size} ${mtimeMs}`;
  let made = known.get(key);
  if (!made) {
    made = readFile(file).then(make);
    known.set(key, made);
  }
  return made;
}
