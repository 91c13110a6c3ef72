// Brings a fresh clone to where everything runs, then runs the script that is named behind it. It isn't a "pre" script:
// npm skips those where it is set to ignore the scripts of packages. Plain JavaScript: it has to work on an older Node,
// before anything is installed.
import { spawn } from "node:child_process";
import { realpathSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import "./refusals.mjs";
import { bringsNode, install, packagedNode } from "./install.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));

function refuse(reason) {
  process.stderr.write(`\n${reason}\n`);
  process.exitCode = 1;
}

const [major, minor] = process.versions.node.split(".").map(Number);
// On Windows the first ones of 24 don't tell on which drive a file lies, and agents could read none.
const least = process.platform === "win32" ? 2 : 0;
const isOld = major < 24 || (major === 24 && minor < least);
const tooOld = `This needs Node ${least ? `24.${least}` : 24} or newer, but this is ${process.version}. Get it from https://nodejs.org`;

async function run(script, options) {
  const node = packagedNode(root);
  if (node && realpathSync(node) !== realpathSync(process.execPath)) {
    const child = spawn(node, [script, ...options], { stdio: "inherit" });
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
    child.on("close", (code) => process.exit(code ?? 1));
  } else if (isOld) refuse(tooOld);
  else {
    process.argv = [process.argv[0], script, ...options];
    await import(pathToFileURL(script).href);
  }
}

// Whoever ends npm ends only the shell that it runs this in. Windows has no signals, and is slow to name a parent.
if (process.platform !== "win32") {
  const shell = process.ppid;
  setInterval(() => process.ppid === shell || process.kill(process.pid, "SIGTERM"), 1000).unref();
}

// On Windows ";" ends the path that finds the libraries of packages.
const unreadable = process.platform === "win32" ? ["#", "?", ";"] : ["#", "?"];
if (unreadable.some((sign) => root.includes(sign))) {
  const signs = unreadable.map((sign) => `"${sign}"`).join(" or ");
  refuse(`The tools that build this can't read paths with ${signs}. Rename the folder: ${root}`);
} else if (isOld && !bringsNode(root)) {
  refuse(tooOld);
} else if (await install(root)) {
  const [script, ...options] = process.argv.slice(2);
  await run(join(root, script), options);
} else process.exitCode = 1;
