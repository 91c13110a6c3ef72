import { type BigIntStats, constants } from "node:fs";
import { type FileHandle, open, realpath, stat } from "node:fs/promises";
import { holdsKey } from "#shared/known-secrets.ts";
import { Refusal } from "../answers.ts";
import { privateComputerPath } from "../private-paths.ts";
import { type ComputerEnvironment, rulesOf } from "./computer-request.ts";
import { sha256 } from "./request.ts";

/** Longer files are private: what stands in them can't all be looked at. */
const LONGEST_JUDGED = 1_048_576;

export type ComputerTarget = {
  /** Where it really lies, whatever links led there. */
  path: string;
  directory: boolean;
  /** Null when nothing is there. */
  identity: string | null;
  private: boolean;
  content_digest?: string;
  classification_digest?: string;
};

export const unsafe = () => new Refusal("pc_powershell_path_unsafe", "the path can't be used for this");
export const pathChanged = () => new Refusal("pc_powershell_path_changed", "the file has changed");

export const fileIdentity = ({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string =>
  [dev, ino, size, mtimeNs, ctimeNs].map(String).join(":");

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOENT";

export async function inspectComputerPath(
  path: string,
  environment: ComputerEnvironment,
  mayBeMissing: boolean,
): Promise<ComputerTarget> {
  const rules = rulesOf(environment.platform);
  const judge = (real: string) =>
    privateComputerPath(path, environment.controlRoot) || privateComputerPath(real, environment.controlRoot);
  try {
    const real = await realpath(path);
    const found = await stat(real, { bigint: true });
    return { path: real, directory: found.isDirectory(), identity: fileIdentity(found), private: judge(real) };
  } catch (error) {
    if (!mayBeMissing || !isMissing(error)) throw error;
    const real = rules.join(await realpath(rules.dirname(path)), rules.basename(path));
    return { path: real, directory: false, identity: null, private: judge(real) };
  }
}

/** The same file as when it was planned, or nothing: neither another one nor one that others reach by another name. */
export async function withPlannedFile<T>(
  target: ComputerTarget,
  environment: ComputerEnvironment,
  work: (handle: FileHandle, size: number) => Promise<T>,
): Promise<T> {
  if (target.directory || target.identity === null) throw unsafe();
  const handle = await open(
    target.path,
    constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
  ).catch((error: unknown) => {
    throw ["ELOOP", "ENOENT"].includes((error as NodeJS.ErrnoException).code ?? "") ? pathChanged() : error;
  });
  try {
    const isPlanned = (found: BigIntStats) =>
      found.isFile() && found.nlink === 1n && fileIdentity(found) === target.identity;
    const found = await handle.stat({ bigint: true });
    if (!isPlanned(found)) throw pathChanged();
    const result = await work(handle, Number(found.size));
    const again = await inspectComputerPath(target.path, environment, true);
    if (!isPlanned(await handle.stat({ bigint: true })) || again.identity !== target.identity) throw pathChanged();
    return result;
  } finally {
    await handle.close();
  }
}

export async function readPart(handle: FileHandle, offset: number, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length);
  let done = 0;
  while (done < length) {
    const { bytesRead } = await handle.read(bytes, done, length - done, offset + done);
    if (bytesRead === 0) break;
    done += bytesRead;
  }
  return bytes.subarray(0, done);
}

const SECRET_WORDS = [
  "passw(or)?d",
  "secret",
  "(access|refresh|auth)[_-]?token",
  "token",
  "authorization",
  "client[_-]?secret",
  "mnemonic",
  "seed[_-]?phrase",
  "(api|private)[_-]?key",
].join("|");
/** Agents choose what is looked at. Each of these takes no longer for a text of blanks than for any other. */
const SECRETS = [
  /\0/,
  /https?:\/\/[^\s/:]+:[^\s/@]+@/i,
  /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----/i,
  new RegExp(`(${SECRET_WORDS}) ?["']? ?[:=] ?["']?[^\\s"']{4}`, "i"),
  /\b(AKIA|ASIA)[A-Z0-9]{16}\b/i,
  /gh[pousr]_[A-Za-z0-9]{20,}/i,
];

/** A web token: two long words with a dot between them, the first of which holds the usual beginning. */
const holdsWebToken = (text: string): boolean =>
  text.split(/[^\w.-]+/).some((word) => {
    const parts = word.split(".");
    return parts.some((part, at) => {
      const begin = part.indexOf("eyJ");
      return begin >= 0 && part.length - begin > 12 && (parts[at + 1]?.length ?? 0) >= 10;
    });
  });

export function privateComputerContent(bytes: Uint8Array): boolean {
  let text: string;
  try {
    text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return true;
  }
  const even = text.replace(/[ \t]+/g, " ");
  return SECRETS.some((secret) => secret.test(even)) || holdsWebToken(text) || holdsKey(text);
}

/** Judged by the whole of it: a piece of a secret looks like nothing. */
export async function classifyComputerFile(handle: FileHandle, size: number) {
  const isLong = size > LONGEST_JUDGED;
  const bytes = isLong ? Buffer.alloc(0) : await readPart(handle, 0, size);
  const isPrivate = isLong || privateComputerContent(bytes);
  return { private: isPrivate, digest: sha256(`${isPrivate} ${size} ${sha256(bytes)}`) };
}
