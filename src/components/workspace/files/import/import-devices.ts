import type { AgentId, AgentProbe } from "#shared/agent-context.ts";
import type { ContextImportSource } from "#shared/context-import.ts";
import { compareNames } from "#src/utils/name-order.ts";

/** The computers whose sessions come to this device. */
export type ImportDevice = {
  key: string;
  name: string;
  platform: string;
  connection: "local" | "connected" | "offline";
  agents: readonly AgentId[];
  sourceCount: number;
  /** Seconds since 1970; 0 for never. */
  lastImportAt: number;
  importable: boolean;
};
export type PCNode = { node_id: string; display_name?: unknown; platform?: unknown };

type Input = {
  probe: AgentProbe | null;
  /** How devices know this computer, whatever it is called by now. */
  ownKey?: string | undefined;
  sources: readonly ContextImportSource[];
  nodes: readonly PCNode[];
  /** This computer is one of the nodes. */
  selfHostConnected: boolean;
};

const MOST = 32;
const textOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");

export function buildImportDevices({ probe, ownKey, sources, nodes, selfHostConnected }: Input): ImportDevice[] {
  const groups = new Map<string, ContextImportSource[]>();
  for (const source of sources) {
    const key = source.device_key || source.device_name;
    if (key) groups.set(key, [...(groups.get(key) ?? []), source]);
  }
  const nameOf = ([first]: readonly ContextImportSource[], key: string) => first?.device_name || key;
  const claim = (name: string, known?: string): ContextImportSource[] => {
    const own = [...groups].filter(([key, group]) => key === known || (name !== "" && nameOf(group, key) === name));
    for (const [key] of own) groups.delete(key);
    return own.flatMap(([, group]) => group);
  };
  const facts = (own: readonly ContextImportSource[]) => ({
    agents: [...new Set(own.flatMap(({ agent }) => (agent === "unknown" ? [] : [agent])))],
    sourceCount: own.length,
    lastImportAt: Math.max(0, ...own.map(({ last_import_at: at }) => at)),
  });

  const devices: ImportDevice[] = [];
  if (probe) {
    const name = probe.deviceName.trim();
    const agents = probe.agents.filter(({ state }) => state === "ready").map(({ agent }) => agent);
    const own = { key: "local", name, platform: "", connection: "local" as const, importable: agents.length > 0 };
    devices.push({ ...facts(claim(name, ownKey)), ...own, agents });
  }
  for (const node of selfHostConnected ? [] : nodes) {
    const name = textOf(node.display_name) || node.node_id;
    const own = { key: `node:${node.node_id}`, name, platform: textOf(node.platform), importable: false };
    devices.push({ ...facts(claim(name)), ...own, connection: "connected" });
  }
  const away = [...groups].map(([key, group]): ImportDevice => {
    const own = { key: `device:${key}`, name: nameOf(group, key), platform: "", importable: false };
    return { ...facts(group), ...own, connection: "offline" };
  });
  devices.push(...away.toSorted((a, b) => b.lastImportAt - a.lastImportAt || compareNames(a.name, b.name)));
  return devices.slice(0, MOST);
}
