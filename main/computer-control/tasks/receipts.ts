import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { renameSync } from "#platform/rename.ts";
import { isOneOf, isRecord } from "#shared/readers.ts";
import { Refusal } from "../answers.ts";
import { POWERSHELL_LIMITS as LIMITS } from "./limits.ts";
import { isTaskId, isTaskSession } from "./request.ts";

export const TERMINAL = ["succeeded", "failed", "outcome_unknown", "denied", "timed_out"] as const;
export const STATES = ["awaiting_approval", "starting", "running", ...TERMINAL] as const;
export type TaskState = (typeof STATES)[number];
export const isFinal = (state: TaskState): boolean => isOneOf(TERMINAL, state);

export type PowerShellTaskReceipt = {
  task_id: string;
  session_id: string;
  scope_hash: string;
  request_hash: string;
  script_sha256: string;
  cwd: string;
  state: TaskState;
  created_at: number;
  updated_at: number;
  request_expires_at: number;
  stdout: string;
  stderr: string;
  output_bytes: number;
  output_truncated: boolean;
  exit_code: number | null;
  reason?: string;
  output_expired?: boolean;
};

const isHash = (value: unknown) => typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
const isTime = (value: unknown) => Number.isSafeInteger(value);

function isReceipt(value: unknown): value is PowerShellTaskReceipt {
  if (!isRecord(value)) return false;
  const task = value as PowerShellTaskReceipt;
  const { stdout, stderr, output_bytes: size, output_expired: expired, exit_code: code, cwd } = task;
  if (typeof stdout !== "string" || typeof stderr !== "string" || typeof cwd !== "string") return false;
  const kept = Buffer.byteLength(stdout) + Buffer.byteLength(stderr);
  return (
    isTaskId(task.task_id) &&
    isTaskSession(task.session_id) &&
    [task.scope_hash, task.request_hash, task.script_sha256].every(isHash) &&
    isOneOf(STATES, task.state) &&
    cwd.length <= 1024 &&
    !/\p{Cc}/u.test(cwd) &&
    Number.isSafeInteger(size) &&
    size >= 0 &&
    size <= LIMITS.outputBytes &&
    (expired === undefined || typeof expired === "boolean") &&
    (expired ? isFinal(task.state) && kept === 0 : size === kept) &&
    typeof task.output_truncated === "boolean" &&
    (code === null || (Number.isSafeInteger(code) && code >= -2_147_483_648 && code <= 4_294_967_295)) &&
    [task.created_at, task.updated_at, task.request_expires_at].every(isTime)
  );
}

/** How often each account's rights on this computer were taken back. Nothing is granted for longer than one task. */
export type Revisions = Record<string, number>;
type Stored = { tasks: PowerShellTaskReceipt[]; revisions: Revisions };

const unavailable = (cause: unknown) =>
  Object.assign(new Refusal("pc_powershell_receipts_unavailable", "what has run here can't be read"), { cause });

/**
 * Without it nobody would know what has run already. So a damaged one stays where it is, and nothing runs.
 */
export class ReceiptStore {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  read(): Stored | undefined {
    if (!existsSync(this.#path)) return undefined;
    try {
      const most = LIMITS.receipts * LIMITS.outputBytes * 6 + LIMITS.receiptRecords * 8192;
      if (statSync(this.#path).size > most) throw new Error("too large");
      const stored: unknown = JSON.parse(readFileSync(this.#path, "utf8"));
      const { version, tasks, policies } = isRecord(stored) ? stored : {};
      const limit = version === 1 ? LIMITS.receipts : version === 2 ? LIMITS.receiptRecords : -1;
      if (!Array.isArray(tasks) || tasks.length > limit || !tasks.every(isReceipt)) throw new Error("damaged");
      if (new Set(tasks.map(({ task_id }) => task_id)).size !== tasks.length) throw new Error("damaged");
      const revisions = isRecord(policies) ? (policies as Revisions) : {};
      return { tasks, revisions };
    } catch (error) {
      throw unavailable(error);
    }
  }

  write({ tasks, revisions }: Stored): void {
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
    const file = openSync(`${this.#path}.tmp`, "w", 0o600);
    try {
      // All of it or a failure: half a file would keep everything from running, for good.
      writeFileSync(file, JSON.stringify({ version: 2, tasks, policies: revisions }));
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(`${this.#path}.tmp`, this.#path);
  }
}
