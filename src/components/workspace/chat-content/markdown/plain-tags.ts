import type { Nodes, PhrasingContent, RootContent } from "mdast";

/** Agents write these for what Markdown has no marks for: H₂O, m² and keys. Without attributes nothing comes with them. */
export const PLAIN_TAG = /^<(\/?)(sub|sup|kbd)>$/i;

function joined(children: readonly RootContent[]): RootContent[] {
  const found: RootContent[] = [];
  const open: { name: string; at: number }[] = [];
  for (const child of children) {
    const [, closing, tag = ""] = (child.type === "html" && PLAIN_TAG.exec(child.value)) || [];
    const name = tag.toLowerCase();
    const begun = closing ? open.findLastIndex((one) => one.name === name) : -1;
    if (begun < 0) {
      if (tag && !closing) open.push({ name, at: found.length });
      found.push(child);
      continue;
    }
    const { at } = open[begun]!;
    open.length = begun;
    const [{ position }, ...inside] = found.splice(at) as [RootContent, ...PhrasingContent[]];
    const data = { hName: name === "kbd" ? "code" : name, hProperties: name === "sup" ? { className: ["power"] } : {} };
    found.push({ type: "emphasis", children: inside, data, ...(position && { position }) });
  }
  return found;
}

/** Makes elements of the tags that are closed where they were opened. All others stay text. */
export const plainTagsPlugin =
  () =>
  (tree: Nodes): void => {
    const waiting: Nodes[] = [tree];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      if (!("children" in next)) continue;
      if (next.children.some(({ type }) => type === "html")) next.children = joined(next.children) as never;
      waiting.push(...next.children);
    }
  };
