import { type Link, linksXml, OFFICE, officePackage, xml } from "./package.ts";

const WORD = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";

export type WordBlock =
  | string
  | { heading: string }
  | { link: string; to: string }
  | { table: string[][] }
  /** HTML that stands in the file as it is, for programs that take it. */
  | { html: string };

const run = (text: string, more = "") => `<w:r>${more}<w:t xml:space="preserve">${xml(text)}</w:t></w:r>`;
const paragraph = (content: string, more = "") => `<w:p>${more}${content}</w:p>`;

/** A text document. */
export function wordOf(blocks: readonly WordBlock[]): Uint8Array {
  const links: Link[] = [];
  const parts: Record<string, string> = {};
  const link = (found: Omit<Link, "id">): string => {
    const id = `rId${links.length + 1}`;
    links.push({ id, ...found });
    return id;
  };
  const draw = (block: WordBlock): string => {
    if (typeof block === "string") return paragraph(run(block));
    if ("heading" in block) {
      const looks = '<w:rPr><w:b/><w:sz w:val="40"/></w:rPr>';
      return paragraph(run(block.heading, looks), '<w:pPr><w:spacing w:after="240"/></w:pPr>');
    }
    if ("link" in block) {
      const id = link({ type: "hyperlink", target: block.to, isOutside: true });
      return paragraph(`<w:hyperlink r:id="${id}">${run(block.link)}</w:hyperlink>`);
    }
    if ("table" in block) {
      const sides = ["top", "left", "bottom", "right", "insideH", "insideV"];
      const lines = sides.map((side) => `<w:${side} w:val="single" w:sz="4" w:color="BBBBBB"/>`).join("");
      const rows = block.table.map(
        (row) => `<w:tr>${row.map((cell) => `<w:tc>${paragraph(run(cell))}</w:tc>`).join("")}</w:tr>`,
      );
      return `<w:tbl><w:tblPr><w:tblW w:w="5000" w:type="pct"/><w:tblBorders>${lines}</w:tblBorders></w:tblPr>${rows.join("")}</w:tbl>`;
    }
    const name = `part${links.length}.html`;
    parts[`word/${name}`] = block.html;
    return `<w:altChunk r:id="${link({ type: "aFChunk", target: name })}"/>`;
  };
  const size =
    '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440"/></w:sectPr>';
  const body = blocks.map(draw).join("");
  return officePackage(
    "word/document.xml",
    { "word/document.xml": "wordprocessingml.document.main" },
    {
      "word/document.xml": `<w:document xmlns:w="${WORD}" xmlns:r="${OFFICE}"><w:body>${body}${size}</w:body></w:document>`,
      "word/_rels/document.xml.rels": linksXml(links),
      ...parts,
    },
  );
}
