import { isRecord } from "#shared/readers.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";

const MOST = 64;
const SHORT_ID = 8;

export type PowerShellComputer = { node_id: string; name: string; platform: string };
export type PowerShellDirectory = { enabled: boolean; computers: PowerShellComputer[] };

const isName = (value: unknown): value is string => typeof value === "string" && value.length <= 256;

function computerOf(row: unknown): PowerShellComputer {
  const { node_id, name, platform } = isRecord(row) ? row : {};
  if (!isName(node_id) || !node_id || !isName(name) || typeof platform !== "string")
    throw new Error("INVALID_POWERSHELL_COMPUTER");
  return { node_id, name: name || node_id, platform };
}

/** The computers that can do work for agents. A device that has never heard of them has none. */
export async function listPowerShellComputers(
  client: Pick<LocalServerClient, "listWorkingComputers">,
): Promise<PowerShellDirectory> {
  let answer: unknown;
  try {
    answer = await client.listWorkingComputers();
  } catch (error) {
    if (httpStatusOf(error) === 404) return { enabled: false, computers: [] };
    throw error;
  }
  const { enabled, computers: rows } = isRecord(answer) ? answer : {};
  if (enabled !== true || !Array.isArray(rows) || rows.length > MOST) throw new Error("INVALID_POWERSHELL_DIRECTORY");
  const byId = new Map<string, PowerShellComputer>();
  for (const computer of rows.map(computerOf)) if (!byId.has(computer.node_id)) byId.set(computer.node_id, computer);
  return { enabled: true, computers: [...byId.values()] };
}

/** Whether agents may use a computer, and the number of its last change. */
export type ComputerAgentUsage = { enabled: boolean; revision: number };

export function usageResponse(answer: unknown): ComputerAgentUsage {
  const { enabled, revision } = isRecord(answer) ? answer : {};
  if (typeof enabled !== "boolean" || !Number.isSafeInteger(revision) || (revision as number) < 0)
    throw new Error("INVALID_COMPUTER_AGENT_USAGE");
  return { enabled, revision: revision as number };
}

/** Changes it only if nobody else has meanwhile, and counts only once the device has confirmed just that. */
export async function setComputerAgentUsage(
  client: Pick<LocalServerClient, "setComputerUsage">,
  nodeId: string,
  enabled: boolean,
  expectedRevision: number,
): Promise<ComputerAgentUsage> {
  if (!Number.isSafeInteger(expectedRevision) || expectedRevision < 0 || expectedRevision >= Number.MAX_SAFE_INTEGER)
    throw new Error("INVALID_COMPUTER_AGENT_USAGE_REVISION");
  const usage = usageResponse(await client.setComputerUsage(nodeId, enabled, expectedRevision));
  if (usage.enabled !== enabled || usage.revision !== expectedRevision + 1)
    throw new Error("INVALID_COMPUTER_AGENT_USAGE_RECEIPT");
  return usage;
}

/** Names that tell computers apart: those that share one, or have none, also show the end of their id. */
export function computerDeviceNames(
  computers: readonly { id: string; name: string }[],
  fallback: string,
): Map<string, string> {
  const baseOf = ({ name }: { name: string }) => name.trim() || fallback;
  return new Map(
    computers.map((one) => {
      const base = baseOf(one);
      const others = computers.filter(
        (other) => other.id !== one.id && baseOf(other).toLowerCase() === base.toLowerCase(),
      );
      if (one.name.trim() && !others.length) return [one.id, base];
      let length = Math.min(SHORT_ID, one.id.length);
      while (length < one.id.length && others.some(({ id }) => id.endsWith(one.id.slice(-length)))) length++;
      return [one.id, `${base} · ${one.id.slice(-length)}`];
    }),
  );
}
