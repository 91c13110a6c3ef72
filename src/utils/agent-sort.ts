interface Dated {
  isMain?: boolean;
  createdAt?: number | string;
  id?: string;
}

/** Devices tell seconds, milliseconds or a date. */
function instantOf({ createdAt }: Dated): number {
  if (createdAt === undefined || createdAt === "") return Infinity;
  const value = Number(createdAt);
  if (Number.isFinite(value)) return value < 1e12 ? value * 1000 : value;
  const parsed = Date.parse(String(createdAt));
  return Number.isNaN(parsed) ? Infinity : parsed;
}

/** The main agent first, then whoever was there first. */
export const sortAgentsByCreatedAsc = <Agent extends Dated>(agents: readonly Agent[]): Agent[] =>
  agents
    .map((agent) => ({ agent, instant: instantOf(agent), id: agent.id ?? "" }))
    .sort((left, right) => {
      const main = Number(right.agent.isMain === true) - Number(left.agent.isMain === true);
      if (main || left.instant !== right.instant) return main || (left.instant < right.instant ? -1 : 1);
      return left.id === right.id ? 0 : left.id < right.id ? -1 : 1;
    })
    .map(({ agent }) => agent);
