import { isWithin } from "../../files/is-within.ts";
import { Refusal } from "../answers.ts";
import {
  type ComputerEnvironment,
  type ComputerTaskPayload,
  normalizeComputerRequest,
  rulesOf,
} from "./computer-request.ts";
import { type PowerShellTaskRequest, sha256 } from "./request.ts";
import {
  classifyComputerFile,
  type ComputerTarget,
  inspectComputerPath,
  readPart,
  unsafe,
  withPlannedFile,
} from "./target.ts";

export const LONGEST_SENT = 8192;

export type ComputerTaskPlan = {
  request: PowerShellTaskRequest;
  payload: ComputerTaskPayload;
  target?: ComputerTarget;
  revision: number;
  permissions: string[];
  /** Of all that will happen. Only what was agreed to with this very digest runs. */
  digest: string;
};

const PERMISSIONS: Partial<Record<ComputerTaskPayload["action"], string>> = {
  shell: "unrestricted_shell",
  "files.write": "modify",
  "files.delete": "delete",
  "files.send": "external_send",
};

export async function computerPlan(
  raw: unknown,
  session: string,
  environment: ComputerEnvironment,
  revision: number,
): Promise<ComputerTaskPlan> {
  const { payload, request } = normalizeComputerRequest(raw, session, environment);
  const { action } = payload;
  const own = PERMISSIONS[action];
  const target = action === "shell" ? undefined : await targetOf(payload, environment);
  const reads = !["files.create", "files.write", "files.delete"].includes(action);
  const permissions = [...(own ? [own] : []), ...(target?.private && reads ? ["private_read"] : [])];
  const digest = sha256(JSON.stringify({ request, target, revision, permissions }));
  return { request, payload, ...(target && { target }), revision, permissions, digest };
}

async function targetOf(payload: ComputerTaskPayload, environment: ComputerEnvironment): Promise<ComputerTarget> {
  const { action, arguments: given } = payload;
  const target = await inspectComputerPath(given.path!, environment, action === "files.create");
  if (["files.create", "files.write", "files.delete"].includes(action)) {
    if (isBelow(target.path, environment) || (action === "files.delete" && isAbove(target.path, environment)))
      throw new Refusal("pc_powershell_policy_store_protected", "this place belongs to the application");
    if (action === "files.create" && target.identity !== null)
      throw new Refusal("pc_powershell_file_exists", "there is a file of this name");
    if (action === "files.write" && target.directory) throw unsafe();
  }
  if (action !== "files.read" && action !== "files.send") return target;
  return withPlannedFile(target, environment, async (handle, size) => {
    if (action === "files.send" && size > LONGEST_SENT)
      throw new Refusal("pc_powershell_file_send_too_large", "the file is too long to be sent");
    const length = action === "files.send" ? LONGEST_SENT : given.length!;
    const bytes = await readPart(handle, given.offset ?? 0, Math.max(0, Math.min(length, size - (given.offset ?? 0))));
    const judged = await classifyComputerFile(handle, size);
    return {
      ...target,
      private: target.private || judged.private,
      content_digest: sha256(bytes.toString("base64")),
      classification_digest: judged.digest,
    };
  });
}

const plain = (path: string, { platform }: ComputerEnvironment) => (platform === "win32" ? path.toLowerCase() : path);
const leads = (from: string, to: string, environment: ComputerEnvironment): boolean =>
  isWithin(plain(from, environment), plain(to, environment), rulesOf(environment.platform));
const isBelow = (path: string, environment: ComputerEnvironment) => leads(environment.controlRoot, path, environment);
/** Who deletes a folder deletes what is in it. */
const isAbove = (path: string, environment: ComputerEnvironment) => leads(path, environment.controlRoot, environment);
