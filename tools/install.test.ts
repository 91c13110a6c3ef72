import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test as anywhere } from "vitest";

// Their npm is a script of a shell that Windows lacks.
const test = anywhere.skipIf(process.platform === "win32");

/** A folder with what its lock file wants, where `npm` stands for the real one. */
function folderWith(npm: string | undefined, wanted: Record<string, string>) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "install-")));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const put = (path: string, content: object) => writeFileSync(join(folder, path), JSON.stringify(content));
  const packages = Object.entries(wanted).map(([name, version]) => [`node_modules/${name}`, { version }]);
  put("package-lock.json", { packages: Object.fromEntries(packages) });
  if (npm) writeFileSync(join(folder, "npm"), `#!/bin/sh\n${npm}`, { mode: 0o755 });
  return {
    folder,
    put,
    /** What npm and the installations said. */
    install: async (times = 1, settings: NodeJS.ProcessEnv = {}) => {
      const script = `import { install } from ${JSON.stringify(join(import.meta.dirname, "install.mjs"))};
for (let run = 0; run < ${times}; run++) console.log(await install(${JSON.stringify(folder)}));`;
      const env = { ...process.env, PATH: `${folder}:${process.env["PATH"]}`, ...settings };
      const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "-e", script], { env });
      return stdout.trim().split("\n");
    },
  };
}

test("after an installation was killed, a package with half of its files doesn't pass for installed", async () => {
  // The first file of the new version is there when this npm is killed.
  const npm = `echo "$1"
echo '{"version":"2.0.0"}' >node_modules/pictures/package.json
[ "$1" = ci ] || kill -9 $$
`;
  const { folder, put, install } = folderWith(npm, { pictures: "2.0.0" });
  mkdirSync(join(folder, "node_modules/pictures"), { recursive: true });
  put("node_modules/.package-lock.json", {});
  put("node_modules/pictures/package.json", { version: "1.0.0" });
  expect(await install(3)).toEqual(["install", "false", "ci", "true", "true"]);
});

test("what only a package for another system needs isn't looked for at each start", async () => {
  const { put, folder, install } = folderWith("echo called", {});
  const version = "1.0.0";
  mkdirSync(join(folder, "node_modules/pictures"), { recursive: true });
  put("node_modules/.package-lock.json", {});
  put("node_modules/pictures/package.json", { version });
  const packages = {
    "": { dependencies: { pictures: version } },
    "node_modules/pictures": { version, optionalDependencies: { "pictures-elsewhere": version } },
    "node_modules/pictures-elsewhere": { version, optional: true, os: ["none"], dependencies: { beneath: version } },
    "node_modules/beneath": { version, optional: true },
  };
  put("package-lock.json", { packages });
  expect(await install()).toEqual(["true"]);
  // Here it belongs to a package that is there.
  packages["node_modules/pictures"].optionalDependencies = { beneath: version } as never;
  put("package-lock.json", { packages });
  expect((await install())[0]).toBe("called");
});

test("what no system but another needs of a package goes, and comes back when the folder has moved to that system", async () => {
  const inside = "node_modules/onnxruntime-node";
  const { platform, arch } = process;
  const systems = [`${platform}/${arch}`, `${platform}/another`, "another/x64"];
  const places = systems.map((system) => `${inside}/bin/napi-v6/${system}`);
  const npm = `echo "$1"; mkdir -p ${places.join(" ")}; echo '{"version":"1.0.0"}' >${inside}/package.json
echo {} >node_modules/.package-lock.json
`;
  const { folder, install } = folderWith(npm, { "onnxruntime-node": "1.0.0" });
  const left = () => places.map((place) => existsSync(join(folder, place)));
  expect([await install(2), left()]).toEqual([
    ["ci", "true", "true"],
    [true, false, false],
  ]);
  // As it would be after a start on the other system.
  rmSync(join(folder, places[0]!), { recursive: true });
  writeFileSync(join(folder, "node_modules/.spare"), `onnxruntime-node/bin/napi-v6/${platform}/${arch}`);
  expect([await install(2), left()]).toEqual([
    ["install", "true", "true"],
    [true, false, false],
  ]);
});

test("the Node that comes as a package runs npm's second round and all scripts, though npm takes its link away", async () => {
  const own = `node-${process.platform}-${process.arch}`;
  // Packages that need a new Node are left out while an old one runs.
  const npm = `mkdir -p node_modules; cd node_modules
made="${own}"
[ -e .bin/node ] && made="${own} native"
rm -rf .bin
for name in $made; do mkdir -p $name/bin; touch $name/bin/node; echo '{"version":"1.0.0"}' >$name/package.json; done
echo "$made"
`;
  const { folder, install } = folderWith(npm, { [own]: "1.0.0", native: "1.0.0" });
  expect(await install()).toEqual([own, `${own} native`, "true"]);
  expect(realpathSync(join(folder, "node_modules/.bin/node"))).toBe(join(folder, "node_modules", own, "bin/node"));
});

test("a computer that is set to leave out what only builds and checks, or what wants a newer Node, gets it all the same", async () => {
  const { folder, put, install } = folderWith(undefined, {});
  const devDependencies = { builder: "file:builder" };
  const engines = { node: ">=1000" };
  mkdirSync(join(folder, "builder"));
  put("builder/package.json", { name: "builder", bin: "builder.js" });
  put("builder/builder.js", {});
  put("package.json", { devDependencies, engines });
  put("package-lock.json", {
    lockfileVersion: 3,
    packages: {
      "": { devDependencies, engines },
      builder: { dev: true, bin: { builder: "builder.js" } },
      "node_modules/builder": { resolved: "builder", link: true },
    },
  });
  const settings = { NODE_ENV: "production", npm_config_engine_strict: "true", npm_config_bin_links: "false" };
  expect((await install(1, settings)).at(-1)).toBe("true");
  expect(existsSync(join(folder, "node_modules/.bin/builder"))).toBe(true);
});

test("a fresh clone starts with the Node that it installs, also where npm ignores the scripts of packages, and ends with npm", async () => {
  const own = `node-${process.platform}-${process.arch}`;
  const { folder, put } = folderWith(undefined, {});
  const { scripts } = JSON.parse(readFileSync(join(import.meta.dirname, "../package.json"), "utf8"));
  const dependencies = { [own]: `file:${own}` };
  put("package.json", { scripts, dependencies });
  put("package-lock.json", {
    lockfileVersion: 3,
    packages: { "": { dependencies }, [own]: {}, [`node_modules/${own}`]: { resolved: own, link: true } },
  });
  mkdirSync(join(folder, own, "bin"), { recursive: true });
  put(`${own}/package.json`, { name: own });
  writeFileSync(join(folder, own, "bin/node"), '#!/bin/sh\necho "installed Node: $*"\nexec sleep 200', { mode: 0o755 });
  cpSync(import.meta.dirname, join(folder, "tools"), { recursive: true });
  const npm = spawn("npm", ["start", "--ignore-scripts", "--", "--port", "0"], {
    cwd: folder,
    stdio: ["ignore", "pipe", "ignore"],
  });
  let said = "";
  npm.stdout.on("data", (chunk) => (said += String(chunk)));
  await expect.poll(() => said).toContain(`installed Node: ${join(folder, "tools/start.ts")} --port 0`);
  npm.kill("SIGTERM");
  // Whatever still runs holds the output open.
  await once(npm, "close");
});
