// What packages bring and nothing here needs: a third of all that they take on the disk. Plain JavaScript, see set-up.
import * as files from "node:fs";
import { dirname, join } from "node:path";

const { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } = files;
const { platform, arch } = process;

const only =
  (...needed) =>
  (name) =>
    !needed.includes(name);
const models = "onnxruntime-node/bin/napi-v6";

/** In which folder of which package something is spare, and why. Only whole folders are. */
const SPARE = [
  { within: models, isSpare: only(platform), because: "it is native code for other systems" },
  { within: `${models}/${platform}`, isSpare: only(arch), because: "it is native code for other processors" },
  ...["kr", "sc"].map((script) => ({
    within: `@expo-google-fonts/noto-sans-${script}`,
    isSpare: only("400Regular"),
    because: "documents are written in one weight",
  })),
  { within: `node-${platform}-${arch}`, isSpare: only("bin"), because: "nothing is compiled against this Node" },
  {
    within: "echarts",
    isSpare: (name) => name === "dist",
    because: "the build takes the charts from their single files",
  },
];

const listOf = (folder) => join(folder, "node_modules/.spare");

function taken(folder) {
  try {
    return readFileSync(listOf(folder), "utf8").split("\n").filter(Boolean);
  } catch {
    return [];
  }
}

const isSpare = (path) =>
  SPARE.some((one) => one.within === dirname(path) && one.isSpare(path.slice(one.within.length + 1)));

const remove = (path) => rmSync(path, { recursive: true, force: true, maxRetries: 5 });

/** Noted before it goes, so that it comes back when somebody needs it after all. */
export function takeAway(folder) {
  const found = SPARE.flatMap((one) => {
    const place = join(folder, "node_modules", one.within);
    const entries = existsSync(place) ? readdirSync(place, { withFileTypes: true }) : [];
    return entries
      .filter((entry) => entry.isDirectory() && one.isSpare(entry.name))
      .map(({ name }) => `${one.within}/${name}`);
  });
  if (!found.length) return;
  try {
    writeFileSync(listOf(folder), [...new Set([...taken(folder), ...found])].join("\n"));
    for (const path of found) remove(join(folder, "node_modules", path));
  } catch {
    // Another program has it open, or the packages are another user's. It only takes room, and keeps nobody from starting.
  }
}

const packageOf = (path) =>
  path
    .split("/")
    .slice(0, path.startsWith("@") ? 2 : 1)
    .join("/");

/**
 * A package of which something is needed by now goes as a whole, so that npm brings it again: the folder has come to
 * another system or processor, or the list above has changed.
 */
export function bringBack(folder) {
  const all = taken(folder);
  const missed = new Set(all.filter((path) => !isSpare(path)).map(packageOf));
  if (!missed.size) return;
  for (const name of missed) remove(join(folder, "node_modules", name));
  writeFileSync(listOf(folder), all.filter((path) => !missed.has(packageOf(path))).join("\n"));
}
