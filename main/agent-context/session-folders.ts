import { constants } from "node:fs";
import { access, lstat, stat } from "node:fs/promises";
import { join } from "node:path";
import type { AgentId, AgentProbe } from "#shared/agent-context.ts";
import { ROOMS } from "./discovery/agents.ts";

type Probed = AgentProbe["agents"][number];
type Root = Probed["roots"][number];

const answers = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  );

export async function probeRoot(path: string): Promise<Omit<Root, "kind"> & { kind: "sessions" }> {
  const exists = await lstat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
  const readable = exists && (await answers(access(path, constants.R_OK | constants.X_OK)));
  return { kind: "sessions", path, exists, readable };
}

/** Whether an agent has sessions here that can be read. */
export async function probeAgent(agent: AgentId, { home }: { home: (agent: AgentId) => string }): Promise<Probed> {
  const folder = home(agent);
  const roots = await Promise.all(ROOMS[agent].sessionRoots.map((root) => probeRoot(join(folder, root))));
  const isFolder = await stat(folder).then(
    (found) => found.isDirectory(),
    () => false,
  );
  const there = roots.filter(({ exists }) => exists);
  const installed = isFolder || there.length > 0;
  let state: Probed["state"] = installed ? "missing" : "not_installed";
  if (there.length) state = there.some(({ readable }) => readable) ? "ready" : "no_permission";
  return { agent, installed, state, roots };
}
