import { StringDecoder } from "node:string_decoder";
import { waitAtMost } from "#shared/within-time.ts";
import { Refusal } from "../answers.ts";
import { POWERSHELL_LIMITS as LIMITS } from "./limits.ts";
import { cutAtLetter } from "./output.ts";
import { isFinal, type PowerShellTaskReceipt, ReceiptStore, type Revisions, type TaskState } from "./receipts.ts";
import {
  invalidRequest,
  type PowerShellTaskRequest,
  type PowerShellTaskScope,
  scopeHashOf,
  sha256,
  validatePowerShellRequest,
} from "./request.ts";

export type ShellTaskExit = { exitCode: number | null; reason?: string | undefined };
export type ShellTaskProcess = { closed: Promise<ShellTaskExit>; stop(): void };
export type OnOutput = (stream: "stdout" | "stderr", bytes: Uint8Array) => void;
export type Launch = (request: PowerShellTaskRequest, onOutput: OnOutput) => ShellTaskProcess;

type Options = {
  storePath: string;
  /** The user's own answer to this very request. Ends with the signal. */
  approve: (scope: PowerShellTaskScope, request: PowerShellTaskRequest, signal: AbortSignal) => Promise<boolean>;
  launch: Launch;
  /** Hears of a receipt whenever it changes. */
  changed?: (receipt: PowerShellTaskReceipt) => void;
  now?: () => number;
  log?: (message: string) => void;
};

type Running = {
  id: string;
  scopeHash: string;
  done: Promise<void>;
  approval: AbortController;
  decoders: { stdout: StringDecoder; stderr: StringDecoder };
  process?: ShellTaskProcess;
  stopped?: TaskState;
};

const OS_REASONS = /^os_permission_(file_access|automation|accessibility|screen_recording|administrator)$/;
const RESTARTED = "host_restarted";
const STOP_MS = 3000;

/**
 * Runs one task at a time, each once. Its receipt stays after it, so that whoever asks again hears what became of it.
 */
export class PowerShellTaskHost {
  readonly #options: Options;
  readonly #store: ReceiptStore;
  readonly #now: () => number;
  readonly #receipts = new Map<string, PowerShellTaskReceipt>();
  readonly #revisions: Revisions;
  readonly #cleaning: ReturnType<typeof setInterval>;
  #running: Running | undefined;
  #closed = false;
  /** The disk hasn't taken the last change yet. Nothing new begins before it has. */
  #isOwed = false;

  constructor(options: Options) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#store = new ReceiptStore(options.storePath);
    const stored = this.#store.read();
    this.#revisions = stored?.revisions ?? {};
    for (const receipt of stored?.tasks ?? []) {
      const ended: Partial<PowerShellTaskReceipt> = isFinal(receipt.state)
        ? {}
        : {
            state: receipt.state === "awaiting_approval" ? "failed" : "outcome_unknown",
            reason: RESTARTED,
            updated_at: this.#now(),
          };
      this.#receipts.set(receipt.task_id, { ...receipt, ...ended });
    }
    if (stored) {
      this.#isOwed = true;
      this.#cleanUp();
    }
    this.#cleaning = setInterval(() => this.#cleanUp(), LIMITS.cleanupIntervalMs);
    this.#cleaning.unref();
  }

  submit(scope: PowerShellTaskScope, raw: unknown, scriptBytes: number): PowerShellTaskReceipt {
    const { request, scopeHash, known } = this.#find(scope, raw, scriptBytes);
    if (known) return known;
    if (this.#running) throw new Refusal("pc_powershell_busy", "another task is under way");
    if (this.#receipts.size >= LIMITS.receiptRecords)
      throw new Refusal("pc_powershell_receipt_capacity", "too many tasks are remembered");
    const now = this.#now();
    const receipt: PowerShellTaskReceipt = {
      task_id: request.task_id,
      session_id: request.session_id,
      scope_hash: scopeHash,
      request_hash: sha256(JSON.stringify(request)),
      script_sha256: sha256(request.script),
      cwd: request.cwd,
      state: "awaiting_approval",
      created_at: now,
      updated_at: now,
      request_expires_at: request.expires_at,
      stdout: "",
      stderr: "",
      output_bytes: 0,
      output_truncated: false,
      exit_code: null,
    };
    this.#receipts.set(receipt.task_id, receipt);
    try {
      this.#persist();
    } catch (error) {
      this.#receipts.delete(receipt.task_id);
      throw error;
    }
    const running: Running = {
      id: receipt.task_id,
      scopeHash,
      done: Promise.resolve(),
      approval: new AbortController(),
      decoders: { stdout: new StringDecoder("utf8"), stderr: new StringDecoder("utf8") },
    };
    this.#running = running;
    running.done = this.#execute(running, { ...scope }, request);
    this.#tell(receipt);
    return { ...receipt };
  }

  /** What became of the same request before; never starts anything. */
  match(scope: PowerShellTaskScope, raw: unknown, scriptBytes: number): PowerShellTaskReceipt | undefined {
    return this.#find(scope, raw, scriptBytes).known;
  }

  get(scope: PowerShellTaskScope, taskId: unknown, session: string): PowerShellTaskReceipt {
    const receipt = typeof taskId === "string" ? this.#receipts.get(taskId) : undefined;
    if (receipt?.scope_hash !== scopeHashOf(scope) || receipt.session_id !== session)
      throw new Refusal("pc_powershell_task_not_found", "there is no such task");
    return { ...receipt };
  }

  async waitForReceipt(scope: PowerShellTaskScope, taskId: unknown, session: string, waitMs: number) {
    if (!Number.isSafeInteger(waitMs) || waitMs < 0 || waitMs > 5000) throw invalidRequest();
    const receipt = this.get(scope, taskId, session);
    const running = this.#running;
    const isUnderWay = running?.id === taskId && ["starting", "running"].includes(receipt.state);
    if (waitMs === 0 || !running || !isUnderWay) return receipt;
    await waitAtMost(waitMs, running.done);
    return this.get(scope, taskId, session);
  }

  async cancel(scope: PowerShellTaskScope, taskId: unknown, session: string): Promise<PowerShellTaskReceipt> {
    this.get(scope, taskId, session);
    const running = this.#running;
    if (running && running.id === taskId) await this.#stop(running);
    return this.get(scope, taskId, session);
  }

  revisionOf = (scope: PowerShellTaskScope): number => this.#revisions[scopeHashOf(scope)] ?? 0;

  /** What was asked under earlier rights doesn't count any more. */
  async revokeConsent(scope: PowerShellTaskScope): Promise<void> {
    this.#revisions[scopeHashOf(scope)] = this.revisionOf(scope) + 1;
    try {
      this.#persist();
    } finally {
      await this.disconnect(scope);
    }
  }

  isAwaitingApproval(): boolean {
    return this.#running !== undefined && this.#receipts.get(this.#running.id)?.state === "awaiting_approval";
  }

  async disconnect(scope: PowerShellTaskScope): Promise<void> {
    if (this.#running?.scopeHash === scopeHashOf(scope)) await this.#stop(this.#running);
  }

  /** Ends whatever runs, whoever has asked for it; with `sessions` only what one of them has. */
  async stopAll(sessions?: readonly string[]): Promise<void> {
    const running = this.#running;
    const session = running && this.#receipts.get(running.id)?.session_id;
    if (running && (!sessions || sessions.includes(session ?? ""))) await this.#stop(running);
  }

  async close(): Promise<void> {
    this.#closed = true;
    clearInterval(this.#cleaning);
    await this.stopAll();
  }

  #find(scope: PowerShellTaskScope, raw: unknown, scriptBytes: number) {
    if (this.#closed) throw new Refusal("pc_powershell_closed", "the application ends");
    const request = validatePowerShellRequest(raw, this.#now(), scriptBytes);
    const scopeHash = scopeHashOf(scope);
    if (this.#prune() || this.#isOwed) this.#persist();
    const known = this.#receipts.get(request.task_id);
    // After a break in the line the same wish says its end by a clock that was set anew, some milliseconds beside.
    const wished = known && { ...request, expires_at: known.request_expires_at };
    if (known && (known.scope_hash !== scopeHash || known.request_hash !== sha256(JSON.stringify(wished))))
      throw new Refusal("pc_powershell_request_conflict", "another task had this id");
    return { request, scopeHash, known: known && { ...known } };
  }

  async #execute(running: Running, scope: PowerShellTaskScope, request: PowerShellTaskRequest): Promise<void> {
    const { id, approval } = running;
    const isStopped = () => running.stopped !== undefined || this.#closed;
    let timer: ReturnType<typeof setTimeout> | undefined;
    try {
      const isApproved = await this.#options.approve(scope, request, approval.signal).catch(() => false);
      if (isStopped()) return;
      if (!isApproved) return this.#update(id, { state: "denied" });
      if (request.expires_at <= this.#now()) return this.#update(id, { state: "denied", reason: "request_expired" });
      this.#update(id, { state: "starting" });
      running.process = this.#options.launch(request, (stream, bytes) =>
        this.#append(id, stream, running.decoders[stream].write(Buffer.from(bytes))),
      );
      this.#update(id, { state: "running" });
      timer = setTimeout(() => {
        running.stopped ??= "timed_out";
        running.process?.stop();
      }, request.timeout_ms);
      const { exitCode, reason } = await running.process.closed;
      for (const stream of ["stdout", "stderr"] as const) this.#append(id, stream, running.decoders[stream].end());
      const ended = exitCode === 0 ? "succeeded" : exitCode === null ? "outcome_unknown" : "failed";
      const state = running.stopped ?? ended;
      const isKnown = state === "failed" && reason !== undefined && OS_REASONS.test(reason);
      this.#update(id, { state, exit_code: exitCode, ...(isKnown && { reason }) });
    } catch {
      const state = running.stopped ?? (running.process ? "outcome_unknown" : "failed");
      running.process?.stop();
      await running.process?.closed.catch(() => {});
      this.#updateAnyway(id, { state, reason: "executor_unavailable" });
    } finally {
      clearTimeout(timer);
      if (this.#running === running) this.#running = undefined;
    }
  }

  async #stop(running: Running): Promise<void> {
    const state = this.#receipts.get(running.id)?.state;
    if (running.stopped === undefined) {
      running.stopped = state === "awaiting_approval" ? "denied" : "outcome_unknown";
      // While the user is asked, nothing has begun, and that is certain.
      if (state === "awaiting_approval") this.#updateAnyway(running.id, { state: "denied" });
    }
    running.approval.abort();
    running.process?.stop();
    await waitAtMost(STOP_MS, running.done);
  }

  #append(id: string, stream: "stdout" | "stderr", text: string): void {
    const receipt = this.#receipts.get(id);
    if (!receipt || isFinal(receipt.state) || !text) return;
    const room = LIMITS.outputBytes - receipt.output_bytes;
    if (room <= 0 && receipt.output_truncated) return;
    const bytes = Buffer.from(text);
    const kept = cutAtLetter(bytes, room);
    this.#receipts.set(id, {
      ...receipt,
      [stream]: receipt[stream] + Buffer.from(kept).toString(),
      output_bytes: receipt.output_bytes + kept.length,
      output_truncated: receipt.output_truncated || kept.length < bytes.length,
      updated_at: this.#now(),
    });
    this.#tell(this.#receipts.get(id)!);
  }

  #update(id: string, changes: Partial<PowerShellTaskReceipt>): void {
    const receipt = this.#receipts.get(id);
    if (!receipt) return;
    const next = { ...receipt, ...changes, updated_at: this.#now() };
    this.#receipts.set(id, next);
    this.#tell(next);
    this.#persist();
  }

  /** For an end that is one also while the disk takes nothing. */
  #updateAnyway(id: string, changes: Partial<PowerShellTaskReceipt>): void {
    try {
      this.#update(id, changes);
    } catch {
      // It is owed now.
    }
  }

  #tell(receipt: PowerShellTaskReceipt): void {
    try {
      this.#options.changed?.({ ...receipt });
    } catch {
      // Whoever only watches keeps nothing from going on.
    }
  }

  #cleanUp(): void {
    try {
      if (this.#prune() || this.#isOwed) this.#persist();
    } catch {
      this.#options.log?.("[computer] Receipt cleanup could not be saved; will retry");
    }
  }

  #prune(): boolean {
    const now = this.#now();
    let hasChanged = false;
    for (const [id, receipt] of this.#receipts) {
      const isOld = now - receipt.updated_at > LIMITS.receiptTtlMs && receipt.request_expires_at <= now;
      if (isFinal(receipt.state) && isOld) hasChanged = this.#receipts.delete(id) || hasChanged;
    }
    const withOutput = [...this.#receipts.values()]
      .filter((receipt) => isFinal(receipt.state) && !receipt.output_expired)
      .toSorted((a, b) => b.updated_at - a.updated_at);
    for (const [at, receipt] of withOutput.entries()) {
      if (at < LIMITS.receipts && now - receipt.updated_at <= LIMITS.resultTtlMs) continue;
      this.#receipts.set(receipt.task_id, { ...receipt, stdout: "", stderr: "", cwd: "", output_expired: true });
      hasChanged = true;
    }
    return hasChanged;
  }

  #persist(): void {
    this.#isOwed = true;
    this.#store.write({ tasks: [...this.#receipts.values()], revisions: this.#revisions });
    this.#isOwed = false;
  }
}
