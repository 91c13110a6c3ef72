import type { Device } from "../device.ts";
import type { ComputerStep } from "../scenario/steps.ts";
import { librarySiteOf } from "./library-site.ts";
import { pcNodesOf } from "./nodes.ts";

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

/** The thing of that name, as a reader would find it. */
export const referenceOf = (snapshot: string, name: string): string | undefined =>
  snapshot
    .split("\n")
    .map((line) => (line.includes(`"${name}"`) ? /\[ref=(e\d+)\]$/.exec(line)?.[1] : undefined))
    .find((reference) => reference !== undefined);
