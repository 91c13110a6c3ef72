import { strToU8, zipSync } from "fflate";

const TYPES = "http://schemas.openxmlformats.org/package/2006/content-types";
const LINKS = "http://schemas.openxmlformats.org/package/2006/relationships";
export const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

export const xml = (text: string): string =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll('"', "&quot;");

export type Link = { id: string; type: string; target: string; isOutside?: boolean };

/** The links of a part, in the file beside it. */
export const linksXml = (links: readonly Link[]): string =>
  `<Relationships xmlns="${LINKS}">${links
    .map(
      ({ id, type, target, isOutside }) =>
        `<Relationship Id="${id}" Type="${OFFICE}/${type}" Target="${xml(target)}"${isOutside ? ' TargetMode="External"' : ""}/>`,
    )
    .join("")}</Relationships>`;

/** A document of an office program, made of its parts. `types` names what the parts are. */
export function officePackage(
  main: string,
  types: Record<string, string>,
  parts: Record<string, string | Uint8Array>,
): Uint8Array {
  const overrides = Object.entries(types).map(
    ([name, type]) =>
      `<Override PartName="/${name}" ContentType="application/vnd.openxmlformats-officedocument.${type}+xml"/>`,
  );
  const files: Record<string, string | Uint8Array> = {
    "[Content_Types].xml": `<Types xmlns="${TYPES}"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Default Extension="png" ContentType="image/png"/><Default Extension="html" ContentType="text/html"/>${overrides.join("")}</Types>`,
    "_rels/.rels": linksXml([{ id: "rId1", type: "officeDocument", target: main }]),
    ...parts,
  };
  const packed = Object.entries(files).map(([name, content]) => [
    name,
    typeof content === "string"
      ? strToU8(`${content.startsWith("<") ? '<?xml version="1.0" encoding="UTF-8"?>' : ""}${content}`)
      : content,
  ]);
  return zipSync(Object.fromEntries(packed) as Record<string, Uint8Array>);
}
