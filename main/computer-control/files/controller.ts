import { realpath } from "node:fs/promises";
import nodePath, { type PlatformPath } from "node:path";
import type { Log } from "#platform/shell.ts";
import { type CommandAnswer, PC_FILE_CAPABILITIES, type PCFileHostStatus } from "#shared/pc-node.ts";
import { count, within } from "#shared/readers.ts";
import { isWithin } from "../../files/is-within.ts";
import { Refusal } from "../answers.ts";
import type { HostCommand } from "../commands.ts";
import { privateComputerPath } from "../private-paths.ts";
import { type Owes, type PCFileAuthorization, PCFileAuthorizations } from "./authorizations.ts";
import { changed, fileVersionOf, openChecked, stillThere } from "./checked-file.ts";
import { KeyTexts } from "./key-texts.ts";
import { listFolder } from "./listing.ts";
import { displayRootName, isDirectory, type Opened, resolveTarget, validRelativePath } from "./paths.ts";
import { PCThumbnailCache } from "./thumbnail-cache.ts";
import { ThumbnailProcess } from "./thumbnail-process.ts";

const LONGEST_READ = 1_048_576;
const PLAIN_READ = 262_144;
const THUMBNAIL_CHUNK = 65_536;
const EDGES = { least: 32, usual: 512, most: 2048 };
const MAX_THUMBNAIL_DECODE_BYTES = 32 * 1024 * 1024;
const THUMBNAIL_RENDER_TIMEOUT_MS = 15_000;
const THUMBNAIL_SOURCE_EXTENSIONS = /\.(png|jpe?g|gif|webp|avif|heic|heif|tiff?|bmp)$/i;

const readLength = within(0, LONGEST_READ);
const readEdge = within(EDGES.least, EDGES.most);
const unsupported = () => new Refusal("pc_file_thumbnail_unsupported", "no thumbnail can be made of it");

/** Lets agents see files of this computer, below the folders that the user has opened and nowhere else. */
export class PCFileHostController {
  readonly authorizations: PCFileAuthorizations;
  readonly #rules: PlatformPath;
  /** Perhaps behind a link, as a whole home can be. */
  readonly #folder: string;
  readonly #thumbnails = new PCThumbnailCache();
  readonly #drawing = new ThumbnailProcess();
  readonly #keyTexts = new KeyTexts();

  constructor(folder: string, log: Log, rules: PlatformPath = nodePath, owedWrites?: Owes) {
    this.#rules = rules;
    this.#folder = folder;
    this.authorizations = new PCFileAuthorizations(folder, rules, log, owedWrites);
  }

  status(partition: string): PCFileHostStatus {
    const host_enabled = this.authorizations.isEnabled(partition);
    const authorization = this.authorizations.of(partition);
    if (!authorization) return { authorized: false, capabilities: [], host_enabled };
    return {
      authorized: true,
      root_name: displayRootName(authorization, this.#rules),
      authorization_scope: authorization.scope,
      capabilities: [...PC_FILE_CAPABILITIES],
      host_enabled,
    };
  }

  async authorize(partition: string, { scope, paths }: Opened): Promise<PCFileHostStatus> {
    // The letter of a drive is its name for agents, also where the system knows it as a folder of another computer.
    const real = scope === "all_drives" ? paths : await Promise.all(paths.map((path) => realpath(path)));
    const areFolders = await Promise.all(real.map(isDirectory));
    if (!areFolders.every(Boolean)) throw new Error("selected path is not a directory");
    this.authorizations.open(partition, { scope, paths: real });
    return this.status(partition);
  }

  async execute(partition: string, { action, params }: HostCommand): Promise<CommandAnswer> {
    const authorization = this.authorizations.of(partition);
    if (!authorization || !this.authorizations.isEnabled(partition))
      throw new Refusal("pc_file_unauthorized", "no folder of this computer is open");
    try {
      const answer = await this.#answer(partition, authorization, action, params);
      // What was taken back meanwhile isn't told any more.
      if (this.authorizations.of(partition) !== authorization || !this.authorizations.isEnabled(partition))
        throw new Refusal("pc_file_unauthorized", "no folder of this computer is open");
      return { success: true, ...answer };
    } catch (error) {
      throw fileRefusal(error);
    }
  }

  end(): void {
    this.#thumbnails.clear();
    this.#drawing.end();
  }

  async #answer(
    partition: string,
    authorization: PCFileAuthorization,
    action: string,
    params: Record<string, unknown>,
  ): Promise<Record<string, unknown>> {
    const path = validRelativePath(params["path"], this.#rules);
    if (action === "file.list" && path === "." && authorization.scope === "all_drives") {
      const drives = authorization.paths.map((drive) => ({ name: drive[0] ?? "", kind: "directory" as const }));
      return { path, entries: drives };
    }
    const { root, target } = await resolveTarget(authorization, path, this.#rules);
    // Who opened everything didn't mean keys and passwords. What this application knows of rights is nobody's to read.
    const ours = await realpath(this.#folder).catch(() => this.#folder);
    const isClosed = privateComputerPath(target, ours);
    if (authorization.scope === "directory" ? isWithin(ours, target, this.#rules) : isClosed) throw closed();
    if (action === "file.list") return { path, ...(await listFolder(root, target, params, this.#rules)) };
    return params["thumbnail"] === true
      ? this.#thumbnailOf(partition, target, params)
      : { path, ...(await readPart(target, params, authorization.scope === "directory" ? undefined : this.#keyTexts)) };
  }

  async #thumbnailOf(partition: string, target: string, params: Record<string, unknown>) {
    const edge = readEdge(params["max_edge"]) ?? EDGES.usual;
    const offset = count(params["offset"] ?? 0);
    if (offset === undefined) throw new Refusal("pc_file_invalid_range", "invalid range");
    const { handle, found } = await openChecked(target);
    try {
      if (!found.isFile()) throw new Refusal("pc_file_not_file", "the path is no file");
      const version = `${fileVersionOf(found)}#t${edge}`;
      if (params["version"] !== undefined && params["version"] !== version) throw changed();
      if (!THUMBNAIL_SOURCE_EXTENSIONS.test(target) || found.size > MAX_THUMBNAIL_DECODE_BYTES) throw unsupported();
      const key = [partition, target, version].join("\0");
      const jpeg =
        this.#thumbnails.read(key) ??
        (await this.#thumbnails.load(key, async () => {
          const bytes = await readAll(handle, Number(found.size));
          await stillThere(target, handle, found);
          return this.#drawing.draw(bytes, edge, THUMBNAIL_RENDER_TIMEOUT_MS);
        }));
      if (!jpeg) throw unsupported();
      if (offset > jpeg.length) throw changed();
      const limit = readLength(params["length"]) ?? THUMBNAIL_CHUNK;
      const end = Math.min(jpeg.length, offset + Math.min(limit, THUMBNAIL_CHUNK));
      const data = Buffer.from(jpeg.subarray(offset, end)).toString("base64");
      return { mime_type: "image/jpeg", offset, size: jpeg.length, version, data, eof: end === jpeg.length };
    } finally {
      await handle.close();
    }
  }
}

const closed = () => new Refusal("pc_file_private", "this place is private");

async function readAll(handle: Awaited<ReturnType<typeof openChecked>>["handle"], size: number): Promise<Uint8Array> {
  const bytes = new Uint8Array(size);
  let done = 0;
  while (done < size) {
    const { bytesRead } = await handle.read(bytes, done, size - done, done);
    if (bytesRead === 0) throw changed();
    done += bytesRead;
  }
  return bytes;
}

/** Without `keyTexts` the user has opened this very folder, with all that is in it. */
async function readPart(
  target: string,
  params: Record<string, unknown>,
  keyTexts: KeyTexts | undefined,
): Promise<Record<string, unknown>> {
  const offset = count(params["offset"] ?? 0);
  const length = readLength(params["length"] ?? PLAIN_READ);
  if (offset === undefined || length === undefined) throw new Refusal("pc_file_invalid_range", "invalid range");
  const { handle, found } = await openChecked(target);
  try {
    if (!found.isFile()) throw new Refusal("pc_file_not_file", "the path is no file");
    const version = fileVersionOf(found);
    if (params["version"] !== undefined && params["version"] !== version) throw changed();
    if (await keyTexts?.holdsKey(handle, found)) throw closed();
    const bytes = new Uint8Array(Math.max(0, Math.min(length, Number(found.size) - offset)));
    const { bytesRead } = bytes.length ? await handle.read(bytes, 0, bytes.length, offset) : { bytesRead: 0 };
    // A piece that is half old and half new would belong to no file at all.
    if (fileVersionOf(await handle.stat({ bigint: true })) !== version) throw changed();
    await stillThere(target, handle, found);
    const data = Buffer.from(bytes.subarray(0, bytesRead)).toString("base64");
    return { offset, size: Number(found.size), version, data, eof: offset + bytesRead >= Number(found.size) };
  } finally {
    await handle.close();
  }
}

const WORDS: Record<string, [code: string, text: string]> = {
  ENOENT: ["pc_file_not_found", "there is no such file"],
  ENOTDIR: ["pc_file_not_found", "there is no such file"],
  // A link took the place of the file.
  ELOOP: ["pc_file_changed", "the file has changed"],
  EACCES: ["pc_file_no_rights", "the system doesn't allow it"],
  EPERM: ["pc_file_no_rights", "the system doesn't allow it"],
};

/** The system's own words would tell paths outside of the folder. */
function fileRefusal(error: unknown): Refusal {
  if (error instanceof Refusal) return error;
  const [code, text] = WORDS[(error as NodeJS.ErrnoException).code ?? ""] ?? [
    "pc_file_failed",
    "the file can't be read",
  ];
  return new Refusal(code, text);
}
