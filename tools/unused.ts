import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { parseSync } from "rolldown/utils";
import { filesLike } from "./files-like.ts";

type Node = { type: string; start: number; end: number; [key: string]: unknown };
/** What somebody takes from a module: one name, or all that it has. */
type Taken = { file: string; name: string };
type Declaration = {
  names: string[];
  line: number;
  lines: number;
  /** Types weigh nothing, and name what records hold. */
  isType: boolean;
  uses: Set<string>;
  takes: Taken[];
};
type Module = {
  declarations: Declaration[];
  /** What runs when the module is loaded. */
  effects: { uses: Set<string>; takes: Taken[] };
  /** Local names of what is imported. */
  imports: Map<string, Taken>;
  /** What is exported under another name, or comes from elsewhere. */
  exports: Map<string, Taken | string>;
  all: string[];
  loads: Set<string>;
};

const ALL = "*";
const isNode = (value: unknown): value is Node => typeof value === "object" && value !== null && "type" in value;
const nodeOf = (value: unknown): Node | undefined => (isNode(value) ? value : undefined);
const nodesOf = (value: unknown): Node[] => (Array.isArray(value) ? value.filter(isNode) : []);
const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
const nameOf = (value: unknown): string => {
  const node = nodeOf(value);
  return textOf(node?.["name"]) || textOf(node?.["value"]);
};

const children = (node: Node): Node[] =>
  Object.values(node).flatMap((value) => (Array.isArray(value) ? value.filter(isNode) : isNode(value) ? [value] : []));

/** The names that a pattern or a declaration gives. */
function givenBy(pattern: Node | undefined): string[] {
  if (!pattern) return [];
  if (pattern.type === "Identifier") return [nameOf(pattern)];
  if (pattern.type === "ObjectPattern")
    return nodesOf(pattern["properties"]).flatMap((one) => givenBy(nodeOf(one["value"]) ?? nodeOf(one["argument"])));
  if (pattern.type === "ArrayPattern") return nodesOf(pattern["elements"]).flatMap(givenBy);
  return givenBy(nodeOf(pattern["left"]) ?? nodeOf(pattern["argument"]));
}

/** Reads what one module declares, takes and gives. `place` finds the file that an import names; others are packages. */
function read(file: string, code: string, place: (from: string) => string | undefined): Module {
  const { program } = parseSync(file, code) as unknown as { program: Node };
  const module: Module = {
    declarations: [],
    effects: { uses: new Set(), takes: [] },
    imports: new Map(),
    exports: new Map(),
    all: [],
    loads: new Set(),
  };
  const sourceOf = (node: Node) => place(textOf(nodeOf(node["source"])?.["value"]));
  const ends = [...code.matchAll(/\n/g)].map(({ index }) => index);
  const lineAt = (at: number) => {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (ends[middle]! < at) low = middle + 1;
      else high = middle;
    }
    return low + 1;
  };

  /** Every word that may name something outside; a word that only looks so does no harm. */
  const gather = (node: Node, into: { uses: Set<string>; takes: Taken[] }, parent?: Node): void => {
    if (node.type === "ImportExpression") {
      const from = sourceOf(node);
      if (from) {
        module.loads.add(from);
        into.takes.push({ file: from, name: ALL });
      }
    }
    // `new URL("./x.worker.ts", import.meta.url)`
    if (node.type === "Literal" && /^\.\.?\/.*\.tsx?$/.test(textOf(node["value"]))) {
      const from = place(textOf(node["value"]));
      if (from) module.loads.add(from);
    }
    if (node.type === "TSImportType") {
      const from = place(textOf(nodeOf(node["source"])?.["value"]) || textOf(nodeOf(node["argument"])?.["value"]));
      if (from) into.takes.push({ file: from, name: ALL });
    }
    const isWord = node.type === "Identifier" || node.type === "JSXIdentifier";
    const isMember = parent?.["property"] === node && parent["computed"] !== true;
    const isKey = parent?.["key"] === node && parent["computed"] !== true && parent["shorthand"] !== true;
    if (isWord && !isMember && !isKey) into.uses.add(nameOf(node));
    for (const child of children(node)) gather(child, into, node);
  };

  const declare = (node: Node, at = node): void => {
    const add = (names: string[], part: Node) => {
      const declaration: Declaration = {
        names,
        line: lineAt(part.start),
        lines: lineAt(part.end) - lineAt(part.start) + 1,
        isType: /^TS(TypeAlias|Interface|Module|Global)/.test(node.type),
        uses: new Set(),
        takes: [],
      };
      gather(part, declaration);
      for (const name of names) declaration.uses.delete(name);
      module.declarations.push(declaration);
    };
    if (node.type === "VariableDeclaration")
      for (const one of nodesOf(node["declarations"])) add(givenBy(nodeOf(one["id"])), one);
    else add([nameOf(node["id"])], at);
  };

  const isDeclaration = (node: Node) => node.type.endsWith("Declaration") && !/^(Import|Export)/.test(node.type);
  for (const node of nodesOf(program["body"])) {
    if (node.type === "ImportDeclaration") {
      const from = sourceOf(node);
      if (!from) continue;
      if (node["importKind"] !== "type") module.loads.add(from);
      for (const one of nodesOf(node["specifiers"])) {
        const name = one.type === "ImportSpecifier" ? nameOf(one["imported"]) : ALL;
        module.imports.set(nameOf(one["local"]), {
          file: from,
          name: one.type === "ImportDefaultSpecifier" ? "default" : name,
        });
      }
    } else if (node.type === "ExportAllDeclaration") {
      const from = sourceOf(node);
      if (!from) continue;
      module.loads.add(from);
      if (node["exported"]) module.exports.set(nameOf(node["exported"]), { file: from, name: ALL });
      else module.all.push(from);
    } else if (node.type === "ExportNamedDeclaration") {
      const from = node["source"] ? sourceOf(node) : undefined;
      if (from && node["exportKind"] !== "type") module.loads.add(from);
      for (const one of nodesOf(node["specifiers"])) {
        const name = nameOf(one["local"]);
        if (!node["source"]) module.exports.set(nameOf(one["exported"]), name);
        else if (from) module.exports.set(nameOf(one["exported"]), { file: from, name });
      }
      const declared = nodeOf(node["declaration"]);
      if (declared) declare(declared, node);
    } else if (node.type === "ExportDefaultDeclaration") {
      module.declarations.push({
        names: ["default"],
        line: lineAt(node.start),
        lines: 1,
        isType: false,
        uses: new Set(),
        takes: [],
      });
      gather(node, module.declarations.at(-1)!);
    } else if (isDeclaration(node)) declare(node);
    else gather(node, module.effects);
  }
  return module;
}

export type Unused = { file: string; name: string; line: number; lines: number };

type Modules = ReadonlyMap<string, Module>;

function readAll(root: string, files: readonly string[]): Modules {
  const own = new Set(files);
  const place = (file: string) => (from: string) => {
    const path = from.startsWith("#") ? from.slice(1) : /^\.\.?\//.test(from) ? join(dirname(file), from) : "";
    const found = path.replaceAll("\\", "/").replace(/\?.*/, "");
    return own.has(found) ? found : undefined;
  };
  return new Map(files.map((file) => [file, read(file, readFileSync(join(root, file), "utf8"), place(file))]));
}

/**
 * Declarations that are reached neither from the programs that begin with `entries` nor from what is `taken` besides: only
 * tests use them, or nobody.
 */
function unreached(modules: Modules, entries: readonly string[], taken: readonly Taken[]): Unused[] {
  const reached = new Set<Declaration>();
  const waiting: { module: Module; uses: Iterable<string>; takes: readonly Taken[] }[] = [];
  const reach = (declaration: Declaration, module: Module) => {
    if (reached.has(declaration)) return;
    reached.add(declaration);
    waiting.push({ module, ...declaration });
  };
  const seen = new Set<string>();
  const take = ({ file, name }: Taken): void => {
    const module = modules.get(file);
    if (!module || seen.has(`${file} ${name}`)) return;
    seen.add(`${file} ${name}`);
    if (name === ALL) {
      for (const declaration of module.declarations) reach(declaration, module);
      for (const exported of module.exports.keys()) take({ file, name: exported });
    }
    const elsewhere = module.exports.get(name);
    if (typeof elsewhere === "string") follow(module, elsewhere);
    else if (elsewhere) take(elsewhere);
    else follow(module, name);
    for (const from of module.all) take({ file: from, name });
  };
  const follow = (module: Module, name: string): void => {
    const imported = module.imports.get(name);
    if (imported) take(imported);
    for (const declaration of module.declarations) if (declaration.names.includes(name)) reach(declaration, module);
  };

  for (const one of taken) take(one);
  const loaded = new Set([...entries, ...taken.map(({ file }) => file)]);
  for (const file of loaded) {
    const module = modules.get(file);
    if (!module) continue;
    waiting.push({ module, ...module.effects });
    for (const from of module.loads) loaded.add(from);
  }
  for (const { module, uses, takes } of waiting) {
    for (const name of uses) follow(module, name);
    for (const taken of takes) take(taken);
  }
  return [...modules].flatMap(([file, { declarations }]) =>
    declarations
      .filter((declaration) => !declaration.isType && !reached.has(declaration))
      .map(({ names, line, lines }) => ({ file, name: names.join(", "), line, lines })),
  );
}

const below = (root: string, pattern: string): string[] =>
  filesLike(pattern, root).filter((file) => !/\.(test|fixture|d)\.tsx?$/.test(file));

/** These play recorded windows and whole weeks, and are there for tests alone. */
const INSTRUMENTS = /^platform\/recording\/|\/dev\/|^shared\/cloud-signing-vectors\./;

/**
 * Rules and records that are whole and tested, though no screen asks for them. The list only gets shorter: what is used or
 * gone has to leave it, and nothing may join it.
 */
const KEPT = "tools/unused.json";

/** What the product declares and never uses. The simulated home and the tools count as its users, tests don't. */
export function checkUse(root: string, kept: readonly Taken[]): { fresh: Unused[]; stale: Taken[] } {
  const product = below(root, "{src,main,shared,platform,bridge,transfer-sidecar}/**/*.{ts,tsx}");
  const users = [...below(root, "{sim,tools}/**/*.ts"), ...below(root, "vite.config.ts")];
  const pages = below(root, "src/*.html").flatMap((page) =>
    [...readFileSync(join(root, page), "utf8").matchAll(/<script type="module" src="\.\/([^"]+)"/g)].map(
      ([, file]) => `src/${file}`,
    ),
  );
  const programs = ["main/main.ts", "transfer-sidecar/transfer-sidecar.ts", "bridge/bridge.ts"];
  const entries = [...pages, ...programs, ...product.filter((file) => file.endsWith(".worker.ts"))];
  const modules = readAll(root, [...product, ...users]);
  const all = users.map((file) => ({ file, name: ALL }));
  const isOurs = ({ file }: Unused) => !users.includes(file) && !INSTRUMENTS.test(file);
  const unused = new Set(
    unreached(modules, entries, all).flatMap(({ file, name }) => name.split(", ").map((one) => `${file} ${one}`)),
  );
  return {
    fresh: unreached(modules, entries, [...all, ...kept]).filter(isOurs),
    stale: kept.filter(({ file, name }) => !unused.has(`${file} ${name}`)),
  };
}

if (import.meta.main) {
  const root = join(import.meta.dirname, "..");
  const files = JSON.parse(readFileSync(join(root, KEPT), "utf8")) as Record<string, string[]>;
  const kept = Object.entries(files).flatMap(([file, names]) => names.map((name) => ({ file, name })));
  const { fresh, stale } = checkUse(root, kept);
  for (const { file, line, name } of fresh)
    process.stdout.write(`${file}:${line} ${name} isn't used anywhere in the product. Use it or remove it.\n`);
  for (const { file, name } of stale)
    process.stdout.write(`${name} of ${file} is now used or gone. Remove it from ${KEPT}.\n`);
  process.stdout.write(`${fresh.length} new declarations that only tests use, ${kept.length} known ones\n`);
  process.exitCode = fresh.length || stale.length ? 1 : 0;
}
