import { createHash, randomUUID } from "node:crypto";
import { createReadStream, rmSync } from "node:fs";
import { mkdir, open, readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import {
  type BuiltBundle,
  type DeviceTarget,
  type FoundAgent,
  foundAgent,
  type StoreTarget,
} from "#shared/agent-bundles.ts";
import { count, list, or, readJson, record, text } from "#shared/readers.ts";
import { linkSignals } from "../device/link-signals.ts";
import { CliError, createSpawnRunner, type Run } from "../outside-programs/run-program.ts";
import { uploadBundleChunks } from "./chunks.ts";
import { ExportCliError } from "./errors.ts";
import { encryptQai1 } from "./qai1.ts";
import { putFilePart } from "./send-file.ts";
import { storeAddress, type StoreRules } from "./store-address.ts";

const BUNDLE_DIR_PREFIX = "agent-bundle-";
const SPAWN_MS = 15 * 60_000;
const STORE_IDLE_MS = 120_000;
/** Removing is tried so often, as long as the system still holds a file. */
const REMOVAL = { recursive: true, force: true, maxRetries: 5, retryDelay: 50 } as const;

type Bundle = {
  dir: string;
  zipPath: string;
  size: number;
  state: "building" | "built" | "uploading";
  /** Ends whatever runs with it. */
  ended: AbortController;
};

type Options = StoreRules & {
  /** The export tool, an outside program. */
  binaryPath: () => string;
  /** Holds the folders of bundles, and nothing of other profiles. */
  root: string;
  spawnTimeoutMs?: number;
  uploadTimeoutMs?: number;
  run?: Run;
};

type OnWay = {
  /** Where the device is reached now. */
  origin: () => Promise<string>;
  signal?: AbortSignal;
  onSent?: (sentBytes: number, totalBytes: number) => void;
};

export type AgentToPack = { id: string; source?: string | undefined; homeDir?: string | undefined };

const number = or(count, 0);
const toolAnswer = record({
  agent_name: or(text(256), ""),
  sessions: number,
  memory_records: number,
  mcp_servers: number,
});

const sourceArgs = ({ source, homeDir }: Omit<AgentToPack, "id">) => [
  ...(source ? ["--source", source] : []),
  ...(homeDir ? ["--home", homeDir] : []),
];

const refuse = (message: string): never => {
  throw new ExportCliError("bad_arguments", message);
};

/** Packs whole agents of this computer, and brings the bundles to a device or to the cloud's store. */
export class AgentImportExportService {
  readonly #options: Options;
  readonly #run: Run;
  readonly #bundles = new Map<string, Bundle>();
  /** Every folder that is still there, also of bundles that are over. */
  readonly #folders = new Set<string>();

  constructor(options: Options) {
    this.#options = options;
    this.#run = options.run ?? createSpawnRunner(options.spawnTimeoutMs ?? SPAWN_MS);
  }

  async listAgents(from: Omit<AgentToPack, "id"> = {}): Promise<FoundAgent[]> {
    const output = await this.#tool(["--list", ...sourceArgs(from)]);
    const agents = readJson(output, list(foundAgent));
    if (!agents) throw new ExportCliError("bad_output", "export tool emitted a malformed agent list");
    return agents;
  }

  async buildBundle(agent: AgentToPack, signal?: AbortSignal): Promise<BuiltBundle> {
    if (!agent.id || agent.id.length > 128) refuse("agent id is required");
    const bundleId = randomUUID();
    const dir = join(this.#options.root, BUNDLE_DIR_PREFIX + bundleId);
    const zipPath = join(dir, "bundle.zip");
    const ended = new AbortController();
    const bundle: Bundle = { dir, zipPath, size: 0, state: "building", ended };
    this.#bundles.set(bundleId, bundle);
    this.#folders.add(dir);
    const { signal: linked, release } = linkSignals([ended.signal, signal]);
    try {
      await mkdir(dir, { recursive: true, mode: 0o700 });
      const output = await this.#tool(["--agent", agent.id, "--output", zipPath, ...sourceArgs(agent)], linked);
      const told = readJson(output, toolAnswer);
      if (!told) throw new ExportCliError("bad_output", "export tool emitted malformed build result JSON");
      bundle.size = (await stat(zipPath)).size;
      linked.throwIfAborted();
      bundle.state = "built";
      return {
        bundleId,
        agentName: told.agent_name || agent.id,
        sessions: told.sessions,
        memoryRecords: told.memory_records,
        mcpServers: told.mcp_servers,
        plaintextSizeBytes: bundle.size,
      };
    } catch (error) {
      await this.discardBundle(bundleId);
      // The tool may still have written when its folder went.
      await this.#remove(dir);
      throw error;
    } finally {
      release();
    }
  }

  async describeBundle(bundleId: string) {
    const { zipPath, size, ended } = this.#built(bundleId);
    const hash = createHash("sha256");
    for await (const piece of createReadStream(zipPath, { signal: ended.signal })) hash.update(piece as Buffer);
    return { plaintextSizeBytes: size, plaintextSha256: hash.digest("hex") };
  }

  uploadToDevice(target: DeviceTarget, { origin, signal, onSent }: OnWay) {
    const idleMs = this.#options.uploadTimeoutMs;
    return this.#uploading(target.bundleId, signal, ({ zipPath, size }, linked) =>
      uploadBundleChunks({
        zipPath,
        size,
        target,
        signal: linked,
        origin,
        onSent: (bytes) => onSent?.(bytes, size),
        idleMs,
      }),
    );
  }

  encryptAndUpload(
    { bundleId, transferId, recipient, upload }: StoreTarget,
    { signal, onSent }: Omit<OnWay, "origin"> = {},
  ) {
    return this.#uploading(bundleId, signal, async ({ dir, zipPath, size }, linked) => {
      const url = storeAddress(upload, this.#options);
      const { runtimeId, keyId, publicKeyBase64url } = recipient;
      const publicKey = Buffer.from(publicKeyBase64url, "base64url");
      const { plaintextSha256 } = await this.describeBundle(bundleId);
      const path = join(dir, "bundle.qai1");
      try {
        const file = await open(path, "w", 0o600);
        const sealed = await encryptQai1({
          transferId,
          recipient: { runtimeId, keyId, publicKey },
          size,
          sha256: plaintextSha256,
          read: () => createReadStream(zipPath, { signal: linked, highWaterMark: 256 * 1024 }),
          write: async (block) => {
            linked.throwIfAborted();
            await file.writeFile(block);
          },
        }).finally(() => file.close());
        const status = await putFilePart({
          path,
          size: sealed.cipherSizeBytes,
          url,
          headers: { "content-type": "application/octet-stream", ...withoutLength(upload.headers) },
          signal: linked,
          idleMs: this.#options.uploadTimeoutMs ?? STORE_IDLE_MS,
          late: "upload timed out",
          onSent: (bytes) => onSent?.(bytes, sealed.cipherSizeBytes),
        });
        if (status < 200 || status > 299) throw new Error(`upload failed with status ${status}`);
        return sealed;
      } finally {
        await rm(path, { force: true }).catch(() => {});
      }
    });
  }

  /** In any state. What runs with the bundle ends at once. */
  async discardBundle(bundleId: string): Promise<void> {
    const bundle = this.#bundles.get(bundleId);
    if (!bundle) return;
    this.#bundles.delete(bundleId);
    bundle.ended.abort(new ExportCliError("export_failed", "the bundle was discarded"));
    await this.#remove(bundle.dir);
  }

  /** Never waits: the application is about to end. What can't go now goes at the next start. */
  discardAllSync(): void {
    for (const { ended } of this.#bundles.values()) ended.abort(new Error("upload aborted"));
    this.#bundles.clear();
    for (const dir of this.#folders) {
      try {
        rmSync(dir, REMOVAL);
        this.#folders.delete(dir);
      } catch {
        continue;
      }
    }
  }

  /** What a crash has left. Only before the first bundle. */
  async sweepLeftoverBundles(): Promise<void> {
    const { root } = this.#options;
    const names = await readdir(root).catch(() => []);
    const left = names.filter((name) => name.startsWith(BUNDLE_DIR_PREFIX));
    await Promise.all(left.map((name) => rm(join(root, name), REMOVAL).catch(() => {})));
  }

  async #remove(dir: string): Promise<void> {
    try {
      await rm(dir, REMOVAL);
      this.#folders.delete(dir);
    } catch {
      // It stays among the folders, and goes at the end.
    }
  }

  #built(bundleId: string): Bundle {
    const bundle = this.#bundles.get(bundleId) ?? refuse("unknown bundle id");
    if (bundle.state === "building") refuse("bundle is still being built");
    return bundle;
  }

  async #uploading<T>(
    bundleId: string,
    signal: AbortSignal | undefined,
    work: (bundle: Bundle, signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const bundle = this.#built(bundleId);
    if (bundle.state === "uploading") refuse("bundle upload already in flight");
    bundle.state = "uploading";
    const { signal: linked, release } = linkSignals([bundle.ended.signal, signal]);
    try {
      return await work(bundle, linked);
    } finally {
      release();
      bundle.state = "built";
    }
  }

  async #tool(args: readonly string[], signal?: AbortSignal): Promise<string> {
    let result: Awaited<ReturnType<Run>>;
    try {
      result = await this.#run(this.#options.binaryPath(), args, signal);
    } catch (error) {
      if (signal?.aborted) throw error;
      if (error instanceof CliError) throw new ExportCliError("timeout", "export tool timed out");
      const { code, message } = error as NodeJS.ErrnoException;
      const kind = code === "ENOENT" || code === "EACCES" ? "binary_missing" : "spawn_failed";
      throw new ExportCliError(kind, `export tool failed to start: ${code ?? message}`);
    }
    const { code, stdout, stderr } = result;
    if (code === 0) return stdout;
    if (code === 2) throw new ExportCliError("bad_arguments", stderr.trim() || "invalid export arguments");
    throw new ExportCliError("export_failed", stderr.trim() || `export tool exited with code ${code}`);
  }
}

const withoutLength = (headers: Record<string, string>) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => name.toLowerCase() !== "content-length"));
