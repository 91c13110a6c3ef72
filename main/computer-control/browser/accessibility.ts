import { isRecord } from "#shared/readers.ts";

const MOST_NODES = 5000;
const MOST_REFERENCES = 512;
const LONGEST_SNAPSHOT = 262_144;

const INTERACTIVE = new Set([
  "button",
  "link",
  "textbox",
  "searchbox",
  "combobox",
  "checkbox",
  "radio",
  "menuitem",
  "tab",
  "switch",
]);
/** Frames of others, and pieces of a text that stands there whole already. */
const SILENT = new Set(["", "none", "genericcontainer", "inlinetextbox"]);

export type References = Map<string, number>;
export type Snapshot = { text: string; elementCount: number; references: References };

const textOf = (value: unknown): string => {
  const inner = isRecord(value) ? value["value"] : undefined;
  return typeof inner === "string" || typeof inner === "number" ? String(inner) : "";
};

/** A page mustn't be able to end a text, or a line, and go on in words of its own. */
const quoted = (text: string): string =>
  `"${text
    .replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, " ")
    .replaceAll("\\", "\\\\")
    .replaceAll('"', '\\"')}"`;

function isInteractive(node: Record<string, unknown>, role: string): boolean {
  if (typeof node["backendDOMNodeId"] !== "number") return false;
  if (INTERACTIVE.has(role)) return true;
  const properties = Array.isArray(node["properties"]) ? (node["properties"] as unknown[]) : [];
  return properties.some(
    (property) => isRecord(property) && property["name"] === "focusable" && valueOf(property) === true,
  );
}

const valueOf = (property: Record<string, unknown>): unknown =>
  isRecord(property["value"]) ? property["value"]["value"] : undefined;

/** The browser tells a page level by level. Read from the top, what belongs together stands together. */
function inReadingOrder(nodes: readonly unknown[]): Record<string, unknown>[] {
  const all = nodes.filter(isRecord);
  const byId = new Map(all.map((node) => [node["nodeId"], node]));
  const ordered = new Set<Record<string, unknown>>();
  for (const root of all) {
    const left = [root];
    for (let node = left.pop(); node; node = left.pop()) {
      if (ordered.has(node)) continue;
      ordered.add(node);
      const children = Array.isArray(node["childIds"]) ? (node["childIds"] as unknown[]) : [];
      for (const child of children.toReversed()) {
        const found = byId.get(child);
        if (found) left.push(found);
      }
    }
  }
  return [...ordered];
}

/** What an agent reads of a page: a line for each thing in it, with references for those that can be used. */
export function formatAccessibilitySnapshot(nodes: readonly unknown[]): Snapshot {
  const references: References = new Map();
  const lines: string[] = [];
  let length = 0;
  for (const node of inReadingOrder(nodes).slice(0, MOST_NODES)) {
    if (node["ignored"] === true) continue;
    const role = textOf(node["role"]).toLowerCase();
    const name = textOf(node["name"]);
    const value = textOf(node["value"]);
    const canBeUsed = isInteractive(node, role);
    if (SILENT.has(role) || (!name && !value && !canBeUsed)) continue;
    const reference = canBeUsed && references.size < MOST_REFERENCES ? `e${references.size + 1}` : undefined;
    const line = [
      `- ${role}`,
      ...(name ? [quoted(name)] : []),
      ...(value && value !== name ? [`value=${quoted(value)}`] : []),
      ...(reference ? [`[ref=${reference}]`] : []),
    ].join(" ");
    length += line.length + 1;
    if (length > LONGEST_SNAPSHOT) break;
    lines.push(line);
    if (reference) references.set(reference, node["backendDOMNodeId"] as number);
  }
  return { text: lines.join("\n"), elementCount: references.size, references };
}
