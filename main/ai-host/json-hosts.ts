import { existsSync, readFileSync } from "node:fs";
import { isRecord } from "#shared/readers.ts";
import { ForeignEntryError, UnreadableConfigError } from "./config-errors.ts";
import { commandOf, type HostProbe, isManaged, MANAGED, nothingThere } from "./probe.ts";
import { CliError, type Run } from "../outside-programs/run-program.ts";

/** The agents that keep their tool servers as JSON, and change them by a program of their own. */

type Entry = Record<string, unknown>;

/** Undefined for what is no record. */
function readConfig(path: string): Entry | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(path, "utf8"));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

const found = (entry: unknown): Partial<HostProbe> =>
  isRecord(entry)
    ? { registered: true, command: commandOf(entry), ours: isManaged(entry) }
    : { registered: Boolean(entry) };

export function probeClaude(configPath: string): HostProbe {
  if (!existsSync(configPath)) return nothingThere;
  const installed = { ...nothingThere, installed: true };
  const servers = readConfig(configPath)?.["mcpServers"];
  if (!readConfig(configPath) || (servers !== undefined && !isRecord(servers)))
    return { ...installed, unreadable: true };
  return { ...installed, ...found(servers?.["quarn"]) };
}

export type WorkBuddyFiles = { configPaths: readonly string[]; appPaths: readonly string[] };

export function probeWorkBuddy({ configPaths, appPaths }: WorkBuddyFiles): HostProbe {
  const probe = { ...nothingThere, installed: appPaths.some(existsSync) };
  let first: HostProbe | undefined;
  for (const path of configPaths.filter(existsSync)) {
    const config = readConfig(path);
    if (!config) return { ...probe, unreadable: true };
    const servers = config["mcpServers"];
    if (!isRecord(servers) || !servers["quarn"]) continue;
    const here = { ...probe, ...found(servers["quarn"]) };
    // Somebody else's counts wherever it stands.
    if (first && !here.ours) return here;
    first ??= here;
  }
  return first ?? probe;
}

const entryOf = (configPaths: readonly string[]): Entry | undefined => {
  for (const path of configPaths) {
    const servers = readConfig(path)?.["mcpServers"];
    const entry = isRecord(servers) ? servers["quarn"] : undefined;
    if (isRecord(entry)) return entry;
  }
  return undefined;
};

type Program = {
  name: "claude" | "codebuddy";
  remove: readonly string[];
  add: (entry: Entry) => string[];
};

const CLAUDE: Program = {
  name: "claude",
  remove: ["mcp", "remove", "--scope", "user", "quarn"],
  add: (entry) => ["mcp", "add-json", "--scope", "user", "quarn", JSON.stringify(entry)],
};
const WORKBUDDY: Program = {
  name: "codebuddy",
  remove: ["mcp", "remove", "quarn", "--scope", "user"],
  add: CLAUDE.add,
};

const textOf = ({ stdout, stderr }: { stdout: string; stderr: string }) => (stderr || stdout).trim();

/** What went wrong; undefined when nothing did. */
async function tryToAdd(program: Program, binary: string, entry: Entry, run: Run): Promise<string | undefined> {
  try {
    const result = await run(binary, program.add(entry));
    return result.code === 0 ? undefined : textOf(result);
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

/** A name can't be changed, so the old entry goes first. It comes back when the new one is refused. */
async function install(program: Program, binary: string, configPaths: readonly string[], path: string, run: Run) {
  const before = entryOf(configPaths);
  // The lookup of the program has taken a while, and the entry may be another by now.
  if (before && !isManaged(before)) throw new ForeignEntryError(commandOf(before));
  await run(binary, program.remove).catch(() => {});
  const entry = { type: "stdio", command: path, args: ["mcp"], env: { [MANAGED]: "1" } };
  const refused = await tryToAdd(program, binary, entry, run);
  if (refused === undefined) return;
  const lost = before && (await tryToAdd(program, binary, before, run));
  const also = lost === undefined ? "" : `; restoring the previous entry failed: ${lost}`;
  throw new CliError("failed", `${program.name} mcp add-json: ${refused}${also}`);
}

async function uninstall(program: Program, binary: string, run: Run): Promise<void> {
  const result = await run(binary, program.remove);
  const isGone = /not found|does not exist|no mcp server/i.test(result.stderr + result.stdout);
  if (result.code !== 0 && !isGone) throw new CliError("failed", `${program.name} mcp remove: ${textOf(result)}`);
}

export const installClaude = (binary: string, configPath: string, path: string, run: Run): Promise<void> =>
  install(CLAUDE, binary, [configPath], path, run);
export const installWorkBuddy = (binary: string, { configPaths }: WorkBuddyFiles, path: string, run: Run) =>
  install(WORKBUDDY, binary, configPaths, path, run);
export const uninstallClaude = (binary: string, run: Run): Promise<void> => uninstall(CLAUDE, binary, run);
export const uninstallWorkBuddy = (binary: string, run: Run): Promise<void> => uninstall(WORKBUDDY, binary, run);

/** Refuses settings that can't be judged, and an entry of our name that is somebody else's. */
export function assertWritable({ unreadable, registered, ours, command }: HostProbe): void {
  if (unreadable) throw new UnreadableConfigError("the settings can't be read");
  if (registered && !ours) throw new ForeignEntryError(command);
}
