import { existsSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { parse } from "smol-toml";
import { isRecord } from "#shared/readers.ts";
import { ForeignEntryError, ReshapedEntryError, UnreadableConfigError } from "./config-errors.ts";
import { readWithStamp, writeAtomically } from "./config-file.ts";
import { commandOf, type HostProbe, isManaged, MANAGED, nothingThere } from "./probe.ts";
import { findSections, SECTION_NAME, tomlPath } from "./toml-lines.ts";

/** Codex knows its tool servers from a file that the user writes, too. Not a line of it but ours is ever changed. */
export type CodexFiles = { configPath: string; homeDir: string };

/** Null when the text isn't TOML. */
export function readQuarnEntry(text: string) {
  let parsed: unknown;
  try {
    parsed = parse(text);
  } catch {
    return null;
  }
  const servers = isRecord(parsed) ? parsed["mcp_servers"] : undefined;
  const entry = isRecord(servers) ? servers["quarn"] : undefined;
  if (!isRecord(entry)) return { defined: entry !== undefined, command: null, managed: false };
  return { defined: true, command: commandOf(entry), managed: isManaged(entry) };
}

function readIfPossible(path: string): string | undefined {
  try {
    return readWithStamp(path).text;
  } catch {
    return undefined;
  }
}

export function probeCodex({ configPath, homeDir }: CodexFiles): HostProbe {
  const probe = { ...nothingThere, installed: existsSync(homeDir) };
  if (!existsSync(configPath)) return probe;
  const text = readIfPossible(configPath);
  const entry = text === undefined ? null : readQuarnEntry(text);
  if (text === undefined || !entry) return { ...probe, unreadable: true, registered: true };
  if (!entry.defined) return probe;
  const hasSection = findSections(text.split("\n")).length > 0;
  const { command, managed } = entry;
  return { ...probe, registered: true, command, ours: managed && hasSection, reshaped: managed && !hasSection };
}

const blockOf = (path: string) => [
  `[${SECTION_NAME}]`,
  `command = ${tomlPath(path)}`,
  'args = ["mcp"]',
  "startup_timeout_sec = 60",
  `[${SECTION_NAME}.env]`,
  `${MANAGED} = "1"`,
];

function assertWritable(text: string): void {
  const entry = readQuarnEntry(text);
  if (!entry) throw new UnreadableConfigError("the file isn't TOML");
  if (entry.defined && !entry.managed) throw new ForeignEntryError(entry.command);
  if (entry.defined && !findSections(text.split("\n")).length)
    throw new ReshapedEntryError("it was written in another form");
}

/** The agent doesn't start with a file that it can't read. One that would become so stays as it is. */
function write(configPath: string, lines: readonly string[], stamp: string, command: string | null): void {
  const text = lines.join("\n");
  const entry = readQuarnEntry(text);
  if (!entry || entry.command !== command || entry.defined !== (command !== null))
    throw new UnreadableConfigError("the file can't be changed safely");
  writeAtomically(configPath, text, stamp);
}

/** Lines keep their own ends; ours take those of the file. */
const endOf = (text: string) => (text.includes("\r\n") ? "\r" : "");
const isEmptyLine = (line: string | undefined) => line === "" || line === "\r";

export function installCodex({ configPath }: CodexFiles, path: string): void {
  mkdirSync(dirname(configPath), { recursive: true });
  const { text, stamp } = readWithStamp(configPath);
  assertWritable(text);
  const end = endOf(text);
  const block = blockOf(path).map((line) => line + end);
  const lines = text.split("\n");
  const [section, ...others] = findSections(lines);
  for (const { start, end } of others.toReversed()) lines.splice(start, end - start);
  if (section) lines.splice(section.start, section.end - section.start, ...block);
  else {
    // The empty end of the last line becomes the line between.
    const last = text === "" ? lines.pop() : lines.at(-1);
    if (text !== "" && last?.trim() === "") lines[lines.length - 1] = last + (last === "" ? end : "");
    else if (text !== "") {
      lines[lines.length - 1] = `${last}${end}`;
      lines.push(end);
    }
    lines.push(...block, "");
  }
  write(configPath, lines, stamp, path);
}

export function uninstallCodex({ configPath }: CodexFiles): void {
  const { text, stamp } = readWithStamp(configPath);
  if (!text) return;
  assertWritable(text);
  const lines = text.split("\n");
  const sections = findSections(lines);
  if (!sections.length) return;
  for (const { start, end } of sections.toReversed()) {
    const isLast = lines.slice(end).every((line) => line.trim() === "");
    const from = isLast && start > 0 && isEmptyLine(lines[start - 1]) ? start - 1 : start;
    lines.splice(from, end - from);
  }
  write(configPath, lines, stamp, null);
}
