export type PdfPage = {
  /** Each line is one piece of text; Chinese ones have a font of their own. */
  lines: readonly string[];
  /** The number of the page, from 0, to which the first line leads. */
  linkTo?: number;
  width?: number;
  height?: number;
};

const A4 = { width: 595, height: 842 };
const hex = (text: string): string =>
  `<${Array.from({ length: text.length }, (_, at) => text.charCodeAt(at).toString(16).padStart(4, "0")).join("")}>`;
const isLatin = (line: string): boolean => /^[\u0020-\u007e]*$/.test(line);
const quoted = (line: string): string => `(${line.replace(/[\\()]/g, "\\$&")})`;

function contentOf({ lines, height = A4.height }: PdfPage): string {
  const drawn = lines.map((line, at) => {
    const [font, size] = [isLatin(line) ? "F1" : "F2", at === 0 ? 20 : 11];
    return `BT /${font} ${size} Tf 1 0 0 1 56 ${height - 72 - at * 20} Tm ${isLatin(line) ? quoted(line) : hex(line)} Tj ET`;
  });
  return drawn.join("\n");
}

/** A PDF with text on its pages. `script` runs when it opens, in programs that let it. */
export function pdfOf(pages: readonly PdfPage[], { script }: { script?: string } = {}): Uint8Array {
  const FIRST = 6;
  const pageAt = (at: number) => `${FIRST + at * 2} 0 R`;
  const objects: string[] = [
    `<</Type/Catalog/Pages 2 0 R${script ? `/OpenAction<</S/JavaScript/JS${quoted(script)}>>` : ""}>>`,
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, at) => pageAt(at)).join(" ")}]>>`,
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>",
    "<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UTF16-H/DescendantFonts[5 0 R]>>",
    "<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>/FontDescriptor<</Type/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[-25 -254 1000 880]/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 93>>/DW 1000>>",
  ];
  for (const [at, page] of pages.entries()) {
    const { width = A4.width, height = A4.height, linkTo } = page;
    const link =
      linkTo === undefined
        ? ""
        : `/Annots[<</Type/Annot/Subtype/Link/Rect[56 ${height - 76} 300 ${height - 50}]/Border[0 0 0]/Dest[${pageAt(linkTo)}/Fit]>>]`;
    const content = contentOf(page);
    objects.push(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 ${width} ${height}]/Resources<</Font<</F1 3 0 R/F2 4 0 R>>>>/Contents ${FIRST + at * 2 + 1} 0 R${link}>>`,
      `<</Length ${content.length}>>stream\n${content}\nendstream`,
    );
  }
  const parts = ["%PDF-1.7\n"];
  let length = parts[0]!.length;
  const offsets = objects.map((object, at) => {
    const part = `${at + 1} 0 obj\n${object}\nendobj\n`;
    parts.push(part);
    length += part.length;
    return length - part.length;
  });
  const table = offsets.map((offset) => `${String(offset).padStart(10, "0")} 00000 n \n`).join("");
  parts.push(`xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${table}`);
  parts.push(`trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${length}\n%%EOF\n`);
  return Uint8Array.from(parts.join(""), (char) => char.charCodeAt(0));
}
