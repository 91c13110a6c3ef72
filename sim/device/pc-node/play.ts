import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { Device } from "../device.ts";
import type { ComputerStep } from "../scenario/steps.ts";
import { librarySiteOf } from "./library-site.ts";
import { type PcNodes, pcNodesOf } from "./nodes.ts";

const NO_COMPUTER = "No computer is connected";

/** An agent does one step on the owner's computer, and reads what came of it. */
export async function workOnComputer(device: Device, session: string, step: ComputerStep): Promise<string> {
  const nodes = pcNodesOf(device);
  if (!nodes.node) return JSON.stringify({ ok: false, error: NO_COMPUTER });
  const site = await librarySiteOf(device);
  const params: Record<string, unknown> = Object.fromEntries(
    Object.entries(step.params ?? {}).map(([name, value]) => [
      name,
      typeof value === "string" ? value.replaceAll("{library}", site) : value,
    ]),
  );
  if (step.on !== undefined) {
    const seen = await nodes.command("snapshot", { session });
    params["ref"] = referenceOf(typeof seen["snapshot"] === "string" ? seen["snapshot"] : "", step.on);
  }
  if (step.computer === "ps.submit") return runTask(nodes, session, params);
  const {
    id: _id,
    type: _type,
    v: _v,
    ...answer
  } = await nodes.command(step.computer, {
    session,
    params,
    ...(step.within && { withinMs: step.within }),
  });
  return JSON.stringify(answer);
}

/** Asks for a task, and reads on until it has ended. */
async function runTask(nodes: PcNodes, session: string, params: Record<string, unknown>): Promise<string> {
  const task_id = randomUUID();
  const expires_at = nodes.now() + 120_000;
  const first = await nodes.command("ps.submit", {
    session,
    withinMs: 4500,
    params: { task_id, expires_at, ...params },
  });
  if (!first.ok) return JSON.stringify({ ok: false, code: first["code"] });
  for (;;) {
    const asked = { task_id, wait_ms: 1000 };
    const { receipt } = await nodes.command("ps.query", { session, withinMs: 4500, params: asked });
    const { state, stdout, stderr, exit_code } = (receipt ?? { state: "gone" }) as Record<string, unknown>;
    if (["awaiting_approval", "starting", "running"].includes(String(state)))
      await pause(state === "running" ? 0 : 300);
    else return JSON.stringify({ ok: state === "succeeded", state, exit_code, stdout, stderr });
  }
}

/** The thing of that name, as a reader would find it. */
export const referenceOf = (snapshot: string, name: string): string | undefined =>
  snapshot
    .split("\n")
    .map((line) => (line.includes(`"${name}"`) ? /\[ref=(e\d+)\]$/.exec(line)?.[1] : undefined))
    .find((reference) => reference !== undefined);
