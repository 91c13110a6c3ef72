import { Refusal } from "../answers.ts";
import { MAX_CHUNK } from "./limits.ts";
import type { PowerShellTaskReceipt } from "./receipts.ts";

const isInside = (bytes: Uint8Array, at: number) => at < bytes.length && (bytes[at]! & 0xc0) === 0x80;

/** As many bytes as there is room for, without half a letter at the end. */
export function cutAtLetter(bytes: Uint8Array, most: number): Uint8Array {
  let end = Math.min(bytes.length, most);
  while (end > 0 && isInside(bytes, end)) end--;
  return bytes.subarray(0, end);
}

/** One piece of an output, from a byte on. */
export function outputChunk(text: string, offset = 0): { page: string; next: number } {
  const bytes = Buffer.from(text);
  if (!Number.isSafeInteger(offset) || offset < 0 || offset > bytes.length || isInside(bytes, offset))
    throw new Refusal("pc_powershell_invalid_offset", "there is no such place in the output");
  for (let span = Math.min(MAX_CHUNK, bytes.length - offset); ; span = Math.floor(span / 2)) {
    const part = cutAtLetter(bytes.subarray(offset), span);
    const page = Buffer.from(part).toString();
    // What has to be escaped takes more room on its way.
    if (part.length === 0 || Buffer.byteLength(JSON.stringify(page)) <= MAX_CHUNK)
      return { page, next: offset + part.length };
  }
}

/** What a device may know of a task. */
export function powerShellWireReceipt(receipt: PowerShellTaskReceipt, stdoutOffset = 0, stderrOffset = 0) {
  const { task_id, session_id, script_sha256, cwd, state, created_at, updated_at, exit_code } = receipt;
  const expired = receipt.output_expired === true;
  const stdout = outputChunk(receipt.stdout, expired ? 0 : stdoutOffset);
  const stderr = outputChunk(receipt.stderr, expired ? 0 : stderrOffset);
  return {
    task_id,
    session_id,
    script_sha256,
    cwd,
    state,
    created_at,
    updated_at,
    exit_code,
    stdout: stdout.page,
    stderr: stderr.page,
    stdout_next_offset: stdout.next,
    stderr_next_offset: stderr.next,
    output_bytes: expired ? 0 : receipt.output_bytes,
    output_truncated: receipt.output_truncated || (expired && receipt.output_bytes > 0),
    ...(expired && { output_expired: true, original_output_bytes: receipt.output_bytes }),
    ...(receipt.reason !== undefined && { reason: receipt.reason }),
  };
}
