import { readFileSync } from "node:fs";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { waitAtMost } from "#shared/within-time.ts";
import { startShell } from "#platform/chromium/start-shell.ts";
import { acquireInstance } from "#platform/instance.ts";
import { buildSettings } from "./build-settings.ts";
import { AppDoor } from "./generated-apps/door.ts";
import { pageRules, startHost } from "./host.ts";
import { knowSimulatedNames } from "./life/simulated-names.ts";
import { followTimeZone, forgetLostTemporaryFolder, systemLocale, workingFolder } from "./life/surroundings.ts";
import { wholeStart } from "./life/starter.ts";
import { applicationDataFolder, configureDesktopUserDataPath, editionOf } from "./life/user-data.ts";
import { exportedDays } from "./portable-memory/mcp/day-source.ts";
import { serveMemory } from "./portable-memory/mcp/server.ts";
import { memoryRoot } from "./portable-memory/journal/places.ts";
import { createLog } from "./log/log.ts";

const log = createLog((line) => process.stderr.write(line));
// When nobody reads the log any more, writing it fails; as an unhandled error that would be logged, for ever.
process.stderr.on("error", () => {});
let stands = false;
process.on("uncaughtException", (error) => {
  log("error", "[host] an error that nobody handled", error);
  // Once the application stands, one feature's mistake must not end a recording or an upload of another.
  if (!stands) process.exit(1);
});

const { values: options } = parseArgs({
  options: { headless: { type: "boolean" }, control: { type: "boolean" }, "memory-mcp": { type: "boolean" } },
  strict: false,
});
forgetLostTemporaryFolder(process.env);
followTimeZone();
const settings = { ...process.env };
/** The build's output, with pages and bridge script beside the host. */
const built = join(import.meta.dirname, "..");

function userDataFolder(): string {
  const { packaged, edition, name } = buildSettings;
  const applicationData = applicationDataFolder(process.platform, settings);
  try {
    const { path } = configureDesktopUserDataPath({ packaged, edition, applicationData }, settings);
    return path ?? join(applicationData, name);
  } catch (error) {
    process.stderr.write(`${(error as Error).message}\n`);
    process.exit(1);
  }
}

const folder = userDataFolder();

function cannotStart(error: Error): never {
  log("error", `[host] the application can't start: ${error.message}`);
  process.exit(1);
}

if (options["memory-mcp"]) {
  // Nothing else of the application runs here, and nothing else may stand on the output.
  await serveMemory(exportedDays(memoryRoot(folder)), process.stdin, process.stdout);
  process.exit();
}

const launch = { arguments: process.argv.slice(2), folder: workingFolder() };
const instance = await acquireInstance(folder, launch).catch(cannotStart);
// The running application has been told and comes forward.
if (!instance) process.exit(0);

const startWhole = buildSettings.packaged
  ? undefined
  : wholeStart({ folder, settings, arguments: launch.arguments, log });
if (startWhole) {
  await instance.release();
  startWhole();
  process.exit(0);
}

const locale = systemLocale(settings, Intl.DateTimeFormat().resolvedOptions().locale);
// Before the browser, which has to know where it is.
const appDoor = await AppDoor.open(log).catch(cannotStart);
const shell = await startShell({
  ...pageRules(() => host),
  folder,
  locale,
  log,
  name: buildSettings.name,
  browser: settings["MORVANE_BROWSER"],
  hosts: { ...appDoor.hosts, ...knowSimulatedNames(settings) },
  headless: options["headless"] === true,
  // For tests: an application that was installed hears the user alone.
  microphone: buildSettings.packaged ? undefined : settings["MORVANE_MICROPHONE"],
  debugging: options["control"] === true,
  bridge: readFileSync(join(built, "bridge/bridge.js"), "utf8"),
}).catch(cannotStart);
const host = startHost({
  shell,
  log,
  folder,
  settings,
  locale,
  edition: editionOf(buildSettings, settings),
  appDoor,
  installedPages: join(built, "pages"),
});
const { main, launches, quit } = host;
shell.serve("/", host.bundles.serve);
let ending = false;
shell.on("will-quit", () => (ending = true));
instance.onLaunch((launch) => {
  if (ending) shell.startAgainAfterEnd([...process.argv.slice(1, 2), ...launch.arguments]);
  else void launches.arrived(launch);
});
/** Whoever sends a signal waits a little, but not for ever. */
const endSoon = () =>
  waitAtMost(2000, Promise.all([quit.endWhatRuns(), host.refreshLock.busy])).then(() => shell.end());
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void endSoon());
// Whoever started this process also brought the simulated home; without them there is nothing to show.
if (process.send && !process.connected) process.exit();
process.on("disconnect", () => void endSoon());
shell.on("browser-lost", ({ reason, returns }) => {
  log(
    "error",
    `[host] the browser ended by itself (${reason}); ${returns ? "it starts again" : "the application ends"}`,
  );
  if (!returns) void shell.end();
});

const sayReady = () => {
  process.exitCode = 0;
  // Whoever started this process waits for the first picture.
  process.send?.({ browser: shell.browser.debugging });
};
main.open();
stands = true;
// An application that ends before anybody has seen it has failed.
process.exitCode = 1;
void main.seen.then(sayReady);

await Promise.all([quit.over, new Promise<void>((resolve) => shell.on("ended", resolve))]);
await instance.release();
process.exit();
