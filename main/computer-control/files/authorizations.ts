import { randomUUID } from "node:crypto";
import { existsSync, writeFileSync } from "node:fs";
import { join, type PlatformPath } from "node:path";
import { removeFileSync } from "#platform/remove-file.ts";
import { renameSync } from "#platform/rename.ts";
import { jsonStateFile, type JsonStateFile } from "#platform/state-file.ts";
import type { Log } from "#platform/shell.ts";
import { isBrowserHostPartition } from "#shared/pc-node.ts";
import { isOneOf, isRecord, type Reader } from "#shared/readers.ts";
import type { OwedWrites } from "../../life/owed-writes.ts";
import type { AuthorizationScope, Opened } from "./paths.ts";

const MAX_AUTHORIZED_OWNERS = 64;
const MAX_CONFIG_BYTES = 1_048_576;
const SCOPES = ["directory", "filesystem_root", "all_drives"] as const satisfies AuthorizationScope[];

/** Behind the name of a file whose rights count no more. */
const WITHDRAWN = ".withdrawn";

export type Owes = Pick<OwedWrites, "owe" | "done">;
export type PCFileAuthorization = Opened & { authorizationId: string };
type Stored = { version: 2; roots: Record<string, Opened>; disabled_hosts: string[]; enabled_hosts?: string[] };

/** What each account of this computer has opened to its agents. Kept over restarts, refusals too. */
export class PCFileAuthorizations {
  readonly #file: JsonStateFile<Stored>;
  readonly #opened = new Map<string, PCFileAuthorization>();
  readonly #disabled = new Set<string>();
  readonly #path: string;
  readonly #owedWrites: Owes | undefined;
  /** Who was switched off on a full disk nobody knows any more; so everybody was, until they say otherwise. */
  readonly #enabledSince: Set<string> | undefined;

  constructor(folder: string, rules: PlatformPath, log: Log, owedWrites?: Owes) {
    this.#path = join(folder, "pc-file-host-roots.json");
    this.#owedWrites = owedWrites;
    this.#file = jsonStateFile(this.#path, storedRoots(rules), log);
    const stored = this.#file.read();
    const isWithdrawn = !this.#file.exists() && existsSync(this.#path + WITHDRAWN);
    const enabledSince = isWithdrawn ? [] : stored?.enabled_hosts;
    this.#enabledSince = enabledSince && new Set(enabledSince);
    for (const [partition, opened] of Object.entries(stored?.roots ?? {}).slice(0, MAX_AUTHORIZED_OWNERS))
      this.#opened.set(partition, { ...opened, authorizationId: randomUUID() });
    for (const partition of stored?.disabled_hosts.slice(0, MAX_AUTHORIZED_OWNERS) ?? []) this.#disabled.add(partition);
  }

  of(partition: string): PCFileAuthorization | undefined {
    return this.#opened.get(partition);
  }

  isEnabled(partition: string): boolean {
    return !this.#disabled.has(partition) && this.#enabledSince?.has(partition) !== false;
  }

  open(partition: string, opened: Opened): void {
    if (!this.#opened.has(partition) && this.#opened.size >= MAX_AUTHORIZED_OWNERS)
      throw new Error("PC file authorization capacity reached");
    this.#opened.set(partition, { ...opened, authorizationId: randomUUID() });
    this.#disabled.delete(partition);
    this.#enabledSince?.add(partition);
    this.#persist();
  }

  close(partition: string): void {
    if (this.#opened.delete(partition)) this.#withdraw();
  }

  enable(partition: string, enabled: boolean): void {
    if (!enabled) {
      this.#disabled.add(partition);
      return this.#withdraw();
    }
    this.#disabled.delete(partition);
    this.#enabledSince?.add(partition);
    this.#persist();
  }

  /** On a full disk a file can't be written, but it can be renamed; and the next start must not find the old rights. */
  #withdraw(): void {
    try {
      this.#persist();
    } catch (error) {
      this.#owedWrites?.owe(this.#path, error, () => this.#persist());
      if (this.#file.exists()) renameSync(this.#path, this.#path + WITHDRAWN);
      else writeFileSync(this.#path + WITHDRAWN, "");
    }
  }

  #persist(): void {
    const roots = [...this.#opened].map(([partition, { scope, paths }]) => [partition, { scope, paths }] as const);
    const disabled_hosts = [...this.#disabled].slice(-MAX_AUTHORIZED_OWNERS);
    const enabled_hosts = this.#enabledSince && [...this.#enabledSince].slice(-MAX_AUTHORIZED_OWNERS);
    const enabled = enabled_hosts && { enabled_hosts };
    this.#file.write({ version: 2, roots: Object.fromEntries(roots), disabled_hosts, ...enabled });
    removeFileSync(this.#path + WITHDRAWN);
    this.#owedWrites?.done(this.#path);
  }
}

const storedRoots =
  (rules: PlatformPath): Reader<Stored> =>
  (value) => {
    if (!isRecord(value) || JSON.stringify(value).length > MAX_CONFIG_BYTES) return undefined;
    const { version, roots, disabled_hosts, enabled_hosts } = value;
    if ((version !== 1 && version !== 2) || !isRecord(roots)) return undefined;
    const readable = Object.entries(roots).flatMap(([partition, given]) => {
      const opened = openedOf(given, rules);
      return isBrowserHostPartition(partition) && opened ? [[partition, opened] as const] : [];
    });
    const disabled = Array.isArray(disabled_hosts) ? disabled_hosts.filter(isBrowserHostPartition) : [];
    const enabled = Array.isArray(enabled_hosts) && { enabled_hosts: enabled_hosts.filter(isBrowserHostPartition) };
    return { version: 2, roots: Object.fromEntries(readable), disabled_hosts: disabled, ...enabled };
  };

/** Earlier versions kept a bare path. */
function openedOf(value: unknown, rules: PlatformPath): Opened | undefined {
  const { scope, paths } =
    typeof value === "string" ? { scope: "directory", paths: [value] } : isRecord(value) ? value : {};
  if (!isOneOf(SCOPES, scope) || !Array.isArray(paths) || paths.length < 1 || paths.length > 26) return undefined;
  const isSound = paths.every((path): path is string => typeof path === "string" && rules.isAbsolute(path));
  return isSound ? { scope, paths } : undefined;
}
