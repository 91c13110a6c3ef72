import { createHash } from "node:crypto";
import { existsSync, readFileSync, statSync } from "node:fs";
import { dirname, join, normalize } from "node:path/posix";
import { filesOfApplication, root } from "./build.ts";
import { filesLike } from "./files-like.ts";

type Named = { files: readonly string[]; packages: readonly string[] };

const TYPES = /^(?:import|export)\s+type\s[^;]*?\sfrom\s+"[^"]+"/gm;
const REMARKS = /^\s*(?:\/\/|\/?\*).*$/gm;
/** What stands between two quotes of a line; texts within texts are found as well. */
const TEXTS = [/(?<=")[^"\n]+(?=")/g, /(?<=`)[^`\n]+(?=`)/g];
const PACKAGES = /\b(?:from|import)\s*\(?\s*"([^".#][^"]*)"/g;
/** `page.goto("/…")` */
const OPENS_APPLICATION = /\.goto\(["`]\//;
/** A whole folder, not the begin of a path. */
const OWN_FOLDER = /import\.meta\.dirname(?!,\s*["`])/;

const hashOf = (content: string | Buffer): string => createHash("sha256").update(content).digest("hex");

const isFile = (path: string): boolean => statSync(join(root, path), { throwIfNoEntry: false })?.isFile() ?? false;

const filesBelow = (folder: string): string[] =>
  filesLike(`${folder}/**/*`, root, ["**/node_modules", "out"]).filter(isFile);

/** The files that a text names, if it is a path. */
function filesAt(text: string, folder: string): string[] {
  // What is put into a text can be any name: then it means all that stand there.
  const path = text.includes("${") ? text.slice(0, text.lastIndexOf("/", text.indexOf("${")) + 1) : text;
  if (!/^[\w@./-]*\w[\w@./-]*$/.test(path)) return [];
  const found = normalize(join(folder, path)).replace(/\/$/, "");
  // Of the packages only those count that the file needs.
  if (/^(\.|node_modules|out\b|package-lock)/.test(found) || !existsSync(join(root, found))) return [];
  return isFile(found) ? [found] : filesBelow(found);
}

/**
 * What a file reads when it runs, found in its text: what it imports, and the files and folders that it names. Imports
 * name files with their ending, so no resolver is needed. It may find too much, never too little.
 */
function namedIn(file: string, application: () => readonly string[]): Named {
  if (!/\.m?[jt]sx?$/.test(file)) return { files: [], packages: [] };
  const code = readFileSync(join(root, file), "utf8").replaceAll(TYPES, "").replaceAll(REMARKS, "");
  const own = dirname(file);
  const texts = new Set(TEXTS.flatMap((pattern) => code.match(pattern) ?? []));
  const files = [...texts].flatMap((text) => {
    if (text.startsWith("out/")) return application();
    if (text.startsWith("#")) return filesAt(text.slice(1), ".");
    if (/^\.\.?\//.test(text)) return filesAt(text, own);
    const isPath = /[./]/.test(text) || code.includes("process.cwd()");
    return isPath ? [...filesAt(text, "."), ...(code.includes("import.meta.dirname") ? filesAt(text, own) : [])] : [];
  });
  if (OPENS_APPLICATION.test(code)) files.push(...application());
  if (/\.test\.tsx?$/.test(file) && OWN_FOLDER.test(code)) files.push(...filesBelow(own));
  const packages = [...code.matchAll(PACKAGES)].map(([, name]) => name as string);
  return { files, packages: packages.filter((name) => !name.startsWith("node:")) };
}

type Needs = Partial<Record<"dependencies" | "optionalDependencies" | "peerDependencies", Record<string, string>>>;
type Lock = Record<string, Needs & { version?: string }>;

/** Packages with all that they need, as `name version`. */
function packagesBehind(names: Iterable<string>, lock: Lock): string[] {
  const places = new Set<string>();
  const add = (name: string, from = "") => {
    const place = [`${from}/node_modules/${name}`, `node_modules/${name}`].find((path) => lock[path]);
    if (place) places.add(place);
  };
  for (const name of names) add(name.split("/", name.startsWith("@") ? 2 : 1).join("/"));
  for (const place of places) {
    const { dependencies, optionalDependencies, peerDependencies } = lock[place] as Needs;
    for (const name of Object.keys({ ...dependencies, ...optionalDependencies, ...peerDependencies })) add(name, place);
  }
  return [...places].map((place) => `${place} ${lock[place]?.version}`).sort();
}

/**
 * For each file a text that stays the same, in whatever folder, as long as all that it reads does. `always` and `runners`
 * are files and packages that each of them stands on, and `settings` what they find around them.
 */
export function statesOfWhatIsRead(
  files: readonly string[],
  always: readonly string[],
  runners: readonly string[],
  settings: string,
): string[] {
  const named = new Map<string, Named>();
  const contents = new Map<string, string>();
  const known = <Value>(memory: Map<string, Value>, file: string, read: () => Value): Value => {
    const value = memory.get(file) ?? read();
    memory.set(file, value);
    return value;
  };
  let application: readonly string[] | undefined;
  const wholeApplication = () => (application ??= filesOfApplication().filter(isFile));
  const contentOf = (file: string) => known(contents, file, () => hashOf(readFileSync(join(root, file))));
  const { packages: locked } = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")) as { packages: Lock };
  return files.map((start) => {
    const read = new Set([start]);
    const packages = new Set(runners);
    for (const file of read) {
      const found = known(named, file, () => namedIn(file, wholeApplication));
      for (const other of found.files) read.add(other);
      for (const name of found.packages) packages.add(name);
    }
    const rows = [...read, ...always].sort().map((file) => `${file} ${contentOf(file)}`);
    const all = [settings, ...rows, ...packagesBehind(packages, locked)].join("\n");
    return hashOf(all);
  });
}
