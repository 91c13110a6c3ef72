import { constants } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { parse, stringify } from "smol-toml";
import { InTurn } from "#shared/in-turn.ts";
import { isRecord } from "#shared/readers.ts";
import { RedactStream } from "./redact-stream.ts";

/** What a settings file is. Of the two main ones only harmless members are taken; the others are small and all their own. */
export type ConfigKind = "claude-settings" | "codex-settings" | "toml";

const members = (names: string): ReadonlySet<string> => new Set(names.split(" "));
const ALLOWED: Partial<Record<ConfigKind, ReadonlySet<string>>> = {
  "claude-settings": members(
    "model language outputStyle permissions includeCoAuthoredBy cleanupPeriodDays alwaysThinkingEnabled " +
      "spinnerTipsEnabled enabledPlugins statusLine",
  ),
  "codex-settings": members(
    "model model_provider model_reasoning_effort model_reasoning_summary approval_policy sandbox_mode profile profiles " +
      "features tui history file_opener personality",
  ),
};
const MOST_DEPTH = 32;
const MOST_BYTES = 1024 * 1024;

const NEVER = new Set(["prototype", "constructor", "proto", "envvars"]);
const LIMITS = new Set(["maxtokens", "maxoutputtokens"]);
const SECRET_FIELD =
  /token|secret|passw|pwd|credential|apikey|accesskey|privatekey|authoriz|bearer|cookie|headers|helper$|^env$|^auth$/;

function maskText(text: string): string {
  const stream = new RedactStream();
  return Buffer.concat([stream.push(Buffer.from(text)), stream.end()]).toString("utf8");
}

/** Only scheme, host and path; nothing at all for what is no address of a web server. */
function scrubAddress(value: string): string | undefined {
  const url = URL.parse(value);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  Object.assign(url, { username: "", password: "", search: "", hash: "" });
  return maskText(url.href);
}

/** A copy without fields that hold secrets, and with the rest masked. */
export function scrubConfig(value: unknown, depth = 0): unknown {
  if (depth > MOST_DEPTH) throw new Error("Agent configuration is nested too deeply");
  if (typeof value === "string") return maskText(value);
  if (Array.isArray(value)) return value.map((item) => scrubConfig(item, depth + 1));
  if (!isRecord(value) || value instanceof Date) return value;
  const kept = Object.entries(value).flatMap(([key, inner]) => {
    const name = key.toLowerCase().replace(/[^a-z]/g, "");
    if (NEVER.has(name) || (!LIMITS.has(name) && SECRET_FIELD.test(name))) return [];
    const scrubbed = name === "url" && typeof inner === "string" ? scrubAddress(inner) : scrubConfig(inner, depth + 1);
    return scrubbed === undefined ? [] : [[key, scrubbed] as const];
  });
  return Object.fromEntries(kept);
}

export type Expected = { size: number; mtimeMs: number };
const reading = new InTurn();

/** All of a small file, if it is the one that was seen and stays so while it is read. */
async function readSteady(handle: FileHandle, { size, mtimeMs }: Expected): Promise<Buffer | null> {
  const isSame = async () => {
    const now = await handle.stat();
    return now.isFile() && now.size === size && now.mtimeMs === mtimeMs;
  };
  if (size > MOST_BYTES || !(await isSame())) return null;
  const bytes = Buffer.alloc(size);
  for (let at = 0; at < size;) {
    const { bytesRead } = await handle.read(bytes, at, size - at, at);
    if (bytesRead === 0) return null;
    at += bytesRead;
  }
  return (await isSame()) ? bytes : null;
}

/** What may leave of a settings file; null for one that can't be judged. */
export function readSanitizedConfig(handle: FileHandle, kind: ConfigKind, expected: Expected): Promise<Buffer | null> {
  return reading.run("", async () => {
    try {
      const bytes = await readSteady(handle, expected);
      if (!bytes) return null;
      const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
      const isJson = kind === "claude-settings";
      const parsed: unknown = isJson ? JSON.parse(text) : parse(text, { maxDepth: MOST_DEPTH });
      if (!isRecord(parsed)) return null;
      const allowed = ALLOWED[kind];
      const chosen = Object.fromEntries(Object.entries(parsed).filter(([key]) => !allowed || allowed.has(key)));
      const scrubbed = scrubConfig(chosen);
      return Buffer.from(
        isJson ? `${JSON.stringify(scrubbed, null, 2)}\n` : stringify(scrubbed, { maxDepth: MOST_DEPTH }),
      );
    } catch {
      return null;
    }
  });
}

/** Links could lead out of the agent's folder, and pipes would never end. */
export const READ_PLAIN = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

export async function sanitizedConfigSize(file: string, kind: ConfigKind, expected: Expected): Promise<number | null> {
  if (expected.size > MOST_BYTES) return null;
  try {
    await using handle = await open(file, READ_PLAIN);
    return (await readSanitizedConfig(handle, kind, expected))?.length ?? null;
  } catch {
    return null;
  }
}
