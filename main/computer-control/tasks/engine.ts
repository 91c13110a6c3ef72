import { BoundedMap } from "#shared/bounded-map.ts";
import type { Log } from "#platform/shell.ts";
import { Refusal } from "../answers.ts";
import { type ComputerEnvironment, normalizeComputerRequest } from "./computer-request.ts";
import { executeComputerFile, type FileTools } from "./file-actions.ts";
import { LONGEST_SCRIPT_RECORD } from "./limits.ts";
import { powerShellWireReceipt } from "./output.ts";
import { type ComputerTaskPlan, computerPlan } from "./plan.ts";
import type { PowerShellTaskReceipt } from "./receipts.ts";
import type { PowerShellTaskRequest, PowerShellTaskScope } from "./request.ts";
import { type Launch, PowerShellTaskHost, type ShellTaskExit } from "./task-host.ts";

type Options = {
  storePath: string;
  environment: ComputerEnvironment;
  /** Absent where scripts don't run: then nobody is asked about one either. */
  launchShell: Launch | undefined;
  tools: FileTools;
  /** Shows the user the whole plan. Only a press in the host's own box is a yes. */
  ask: (plan: ComputerTaskPlan, signal: AbortSignal) => Promise<boolean>;
  changed: (receipt: PowerShellTaskReceipt, plan: ComputerTaskPlan) => void;
  log: Log;
};

/** What agents want to do on this computer, from the wish to its end. One at a time, and each asked about. */
export class ComputerTaskEngine {
  readonly #options: Options;
  readonly #host: PowerShellTaskHost;
  #generation = 0;
  /** How often each session was stopped: what it asked for before isn't asked about any more. */
  readonly #stops = new BoundedMap<string, number>();
  #plan: ComputerTaskPlan | undefined;
  /** What the user has agreed to. It serves for one start. */
  #admitted: ComputerTaskPlan | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.#host = new PowerShellTaskHost({
      storePath: options.storePath,
      approve: (_scope, request, signal) => this.#approve(request, signal),
      launch: (request, onOutput) => this.#launch(request, onOutput),
      changed: (receipt) => this.#plan && options.changed(receipt, this.#plan),
      log: (message) => options.log("warning", message),
    });
  }

  /** Begins to ask the user, or tells what became of the same wish before. */
  async prepare(scope: PowerShellTaskScope, session: string, raw: unknown): Promise<Record<string, unknown>> {
    const generation = this.#generation;
    const stops = this.#stops.get(session);
    const { environment } = this.#options;
    const { request, payload } = normalizeComputerRequest(raw, session, environment);
    if (payload.action === "shell" && !this.#options.launchShell)
      throw new Refusal("pc_powershell_platform_unsupported", "scripts don't run here");
    const known = this.#host.match(scope, request, LONGEST_SCRIPT_RECORD);
    if (known) {
      const isPending = this.#host.isAwaitingApproval() && this.#plan?.request.task_id === known.task_id;
      return isPending ? this.#preview(this.#plan!) : this.#complete(known);
    }
    if (this.#host.isAwaitingApproval()) throw busy();
    const plan = await computerPlan(raw, session, environment, this.#host.revisionOf(scope)).catch((error: unknown) => {
      throw computerFileError(error);
    });
    if (generation !== this.#generation)
      throw new Refusal("pc_powershell_disconnected", "the device has left meanwhile");
    if (stops !== this.#stops.get(session)) throw new Refusal("pc_turn_stopped", "the user has stopped this");
    if (this.#host.isAwaitingApproval()) throw busy();
    const before = this.#plan;
    this.#plan = plan;
    try {
      this.#host.submit(scope, plan.request, LONGEST_SCRIPT_RECORD);
    } catch (error) {
      this.#plan = before;
      throw error;
    }
    return this.#preview(plan);
  }

  async query(scope: PowerShellTaskScope, session: string, params: Record<string, unknown>) {
    const { task_id, wait_ms = 0, stdout_offset = 0, stderr_offset = 0 } = params;
    const receipt = await this.#host.waitForReceipt(scope, task_id, session, wait_ms as number);
    return this.#complete(receipt, stdout_offset as number, stderr_offset as number);
  }

  async cancel(scope: PowerShellTaskScope, session: string, taskId: unknown) {
    return this.#complete(await this.#host.cancel(scope, taskId, session));
  }

  policy = (scope: PowerShellTaskScope): Record<string, unknown> => ({
    policy_version: 2,
    grant_scope: "account_rq_computer",
    revision: this.#host.revisionOf(scope),
    // Each task is asked about; nothing is allowed beforehand.
    grants: [],
  });

  async revoke(scope: PowerShellTaskScope): Promise<Record<string, unknown>> {
    this.#generation++;
    await this.#host.revokeConsent(scope);
    return this.policy(scope);
  }

  async disconnect(scope: PowerShellTaskScope): Promise<void> {
    this.#generation++;
    await this.#host.disconnect(scope);
  }

  /** The user has had enough, or has gone. */
  async stopAll(): Promise<void> {
    this.#generation++;
    await this.#host.stopAll();
  }

  /** The user has stopped the turns of these sessions. */
  async stopSessions(sessions: readonly string[]): Promise<void> {
    for (const session of sessions) this.#stops.set(session, (this.#stops.get(session) ?? 0) + 1);
    await this.#host.stopAll(sessions);
  }

  async close(): Promise<void> {
    this.#generation++;
    await this.#host.close();
  }

  async #approve(request: PowerShellTaskRequest, signal: AbortSignal): Promise<boolean> {
    const plan = this.#plan;
    if (!plan || plan.request.task_id !== request.task_id) return false;
    const left = Math.max(1, request.expires_at - Date.now());
    const until = AbortSignal.any([signal, AbortSignal.timeout(left)]);
    // Silence is a no, also where the question itself doesn't go away.
    const silence = new Promise<false>((resolve) => until.addEventListener("abort", () => resolve(false)));
    const isAgreed = await Promise.race([this.#options.ask(plan, until), silence]);
    if (!isAgreed || until.aborted) return false;
    this.#admitted = plan;
    return true;
  }

  #launch(request: PowerShellTaskRequest, onOutput: Parameters<Launch>[1]) {
    const plan = this.#admitted;
    this.#admitted = undefined;
    if (!plan || JSON.stringify(plan.request) !== JSON.stringify(request))
      throw new Refusal("pc_powershell_sender_approval_required", "nobody has agreed to this");
    const { environment, launchShell, tools } = this.#options;
    if (plan.payload.action === "shell" && launchShell)
      return launchShell({ ...plan.request, script: plan.payload.script! }, onOutput);
    const stopping = new AbortController();
    const say = (stream: "stdout" | "stderr", value: unknown) =>
      onOutput(stream, Buffer.from(`${JSON.stringify(value)}\n`));
    const run = async (): Promise<ShellTaskExit> => {
      try {
        say("stdout", await executeComputerFile(plan, environment, tools, stopping.signal));
        return { exitCode: 0 };
      } catch (error) {
        const { code } = computerFileError(error, "pc_powershell_file_operation_failed");
        say("stderr", { error: code });
        const isDenied = code === "pc_powershell_os_permission_denied";
        return { exitCode: 1, ...(isDenied && { reason: "os_permission_file_access" }) };
      }
    };
    return { closed: run(), stop: () => stopping.abort() };
  }

  #preview({ request, payload, target, digest, revision, permissions }: ComputerTaskPlan): Record<string, unknown> {
    return {
      policy_version: 2,
      complete: false,
      task_id: request.task_id,
      session_id: request.session_id,
      digest,
      revision,
      permissions,
      required_permissions: permissions,
      action: payload.action,
      target: target?.path ?? "explicit full-computer shell access",
      cwd: request.cwd,
    };
  }

  #complete(receipt: PowerShellTaskReceipt, stdoutOffset = 0, stderrOffset = 0): Record<string, unknown> {
    const { task_id, session_id } = receipt;
    const wire = powerShellWireReceipt(receipt, stdoutOffset, stderrOffset);
    return { policy_version: 2, complete: true, task_id, session_id, receipt: wire };
  }
}

const busy = () => new Refusal("pc_powershell_busy", "another task is under way");

/** The system's own words would tell paths. */
export function computerFileError(error: unknown, otherwise = "pc_powershell_path_unavailable"): Refusal {
  if (error instanceof Refusal) return error;
  const isDenied = ["EACCES", "EPERM"].includes((error as NodeJS.ErrnoException).code ?? "");
  return new Refusal(isDenied ? "pc_powershell_os_permission_denied" : otherwise, "the file can't be used");
}
