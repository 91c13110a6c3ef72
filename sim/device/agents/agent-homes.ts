import { isRecord } from "#shared/readers.ts";
import { inLanguageOf } from "../chinese/in-language.ts";
import { type Device, keptFor } from "../device.ts";
import { AGENT_HOMES } from "./seeds.ts";

/** An agent that is being made, or was. */
export type Creation = { operation_id: string; state: "pending" | "succeeded"; agent_id?: string };

export type Section = { title?: string; body?: string };
export type AccessRule = { path: string; scope: "path" | "subtree"; effect: "allow" | "deny" };

/** What the device keeps for one agent. */
export type AgentHome = {
  files: Record<string, string>;
  profile: { user: Section[]; memory: Section[] } & Record<string, unknown>;
  rules: AccessRule[];
};

const EMPTY: AgentHome = { files: {}, profile: { user: [], memory: [] }, rules: [] };

type Homes = Record<string, AgentHome>;

/** What agents are and know, and how the device behaves while one is made or deleted. */
export class AgentHomes {
  readonly #homes: Homes;
  /** Milliseconds that it takes to make an agent. */
  creationTakes = 0;
  /** By the keys of the requests. */
  readonly creations = new Map<string, Creation>();
  /** Agents that can't be deleted now. */
  busy: readonly string[] = [];

  readonly #seeds: Readonly<Homes>;

  constructor(homes: Homes, seeds: Readonly<Homes>) {
    this.#homes = homes;
    this.#seeds = seeds;
  }

  #seedOf = (agent: string): AgentHome => this.#seeds[agent] ?? EMPTY;

  of(agent: string): AgentHome {
    return (this.#homes[agent] ??= structuredClone(this.#seedOf(agent)));
  }

  /** The agent writes something down, as it does while it works. */
  learn(agent: string, section: Section, list: "user" | "memory" = "memory"): void {
    const { profile } = this.of(agent);
    profile[list] = [...profile[list], section];
  }

  forget(agent: string): void {
    delete this.#homes[agent];
  }

  /** Those that aren't as they were at first. */
  get changed(): Homes {
    const isChanged = ([agent, home]: [string, AgentHome]) =>
      JSON.stringify(home) !== JSON.stringify(this.#seedOf(agent));
    return Object.fromEntries(Object.entries(this.#homes).filter(isChanged));
  }
}

const remembered = new WeakMap<Device, Homes>();
export const agentHomesOf = keptFor(
  (device) => new AgentHomes(remembered.get(device) ?? {}, inLanguageOf(device, AGENT_HOMES)),
);

export function recallAgentHomes(device: Device, memory: Record<string, unknown>): void {
  const isHome = (value: unknown): value is AgentHome => isRecord(value) && isRecord(value["profile"]);
  remembered.set(device, Object.fromEntries(Object.entries(memory).filter(([, home]) => isHome(home))) as Homes);
}
