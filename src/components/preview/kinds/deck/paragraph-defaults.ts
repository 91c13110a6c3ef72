import { elementsOf, parseXml, writeXml } from "../package/open-office-package.ts";
import { type Package, repack, unpack } from "../package/unpack.ts";

const DRAWING = "http://schemas.openxmlformats.org/drawingml/2006/main";
/** The parts of a presentation that hold text. */
const TEXT_PART = /^ppt\/(?:slides|slideLayouts|slideMasters|notesSlides|diagrams|charts)\/[^/]+\.xml$/;
const FILL_ELEMENTS: ReadonlySet<string> = new Set("noFill solidFill gradFill blipFill pattFill grpFill".split(" "));

const childrenOf = (element: Element, ...names: string[]): Element[] =>
  [...element.children].filter(({ localName }) => names.includes(localName));

/**
 * Writes what a paragraph says of all its text to each run that doesn't say it itself, because not every renderer looks
 * there. True if something was written.
 */
export function mergeParagraphDefaults(document: XMLDocument): boolean {
  let hasChanged = false;
  for (const paragraph of elementsOf(document, "p")) {
    if (paragraph.namespaceURI !== DRAWING) continue;
    const [properties] = childrenOf(paragraph, "pPr");
    const [defaults] = properties ? childrenOf(properties, "defRPr") : [];
    if (!defaults) continue;
    for (const run of childrenOf(paragraph, "r", "fld")) hasChanged = giveDefaults(run, defaults) || hasChanged;
  }
  return hasChanged;
}

function giveDefaults(run: Element, defaults: Element): boolean {
  let [own] = childrenOf(run, "rPr");
  if (!own) {
    own = run.ownerDocument.createElementNS(DRAWING, run.prefix ? `${run.prefix}:rPr` : "rPr");
    run.prepend(own);
  }
  let hasChanged = false;
  for (const { name, value, namespaceURI } of defaults.attributes) {
    if (own.hasAttribute(name)) continue;
    own.setAttributeNS(namespaceURI, name, value);
    hasChanged = true;
  }
  const hasFill = childrenOf(own, ...FILL_ELEMENTS).length > 0;
  for (const child of defaults.children) {
    const isThere = FILL_ELEMENTS.has(child.localName) ? hasFill : childrenOf(own, child.localName).length > 0;
    if (isThere) continue;
    own.append(child.cloneNode(true));
    hasChanged = true;
  }
  return hasChanged;
}

/** The presentation to draw: the same bytes when nothing had to be changed. */
export function applyParagraphRunDefaults(buffer: ArrayBuffer): ArrayBuffer {
  let parts: Package;
  try {
    parts = unpack(new Uint8Array(buffer));
  } catch {
    return buffer;
  }
  const decoder = new TextDecoder();
  let hasChanged = false;
  for (const [name, bytes] of Object.entries(parts)) {
    if (!TEXT_PART.test(name) || !decoder.decode(bytes).includes("defRPr")) continue;
    const document = parseXml(bytes);
    if (!document || !mergeParagraphDefaults(document)) continue;
    parts[name] = writeXml(document);
    hasChanged = true;
  }
  return hasChanged ? repack(parts).slice().buffer : buffer;
}
