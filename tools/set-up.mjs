// Brings a fresh clone to where everything runs. Plain JavaScript: it has to work on an older Node, before anything is installed.
import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import "./refusals.mjs";
import { install } from "./install.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));

if (/[#?]/.test(root)) {
  process.stderr.write(`\nThe tools that build this can't read paths with "#" or "?". Rename the folder: ${root}\n`);
  process.exitCode = 1;
} else if (!(await install(root))) process.exitCode = 1;
else if (
  !existsSync(`${root}node_modules/node-${process.platform}-${process.arch}`) &&
  Number(process.versions.node.split(".")[0]) < 24
) {
  process.stderr.write(
    `\nThis needs Node 24 or newer, and here runs ${process.version}. Get it from https://nodejs.org\n`,
  );
  process.exitCode = 1;
}
