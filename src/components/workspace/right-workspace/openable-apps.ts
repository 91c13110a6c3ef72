import type { GeneratedApp } from "../generated-app/rail-apps.ts";

const createdAt = ({ created_at: created }: GeneratedApp): number => Date.parse(created ?? "") || 0;

/** The apps that an agent's conversations may open, newest first. Only the device's own mark says whose an app is. */
export function openableAppsForAgent(apps: readonly GeneratedApp[] | undefined, agentId: string): GeneratedApp[] {
  const agent = agentId.trim();
  if (!agent) return [];
  const own = (apps ?? [])
    .filter(({ owner, state }) => owner?.trim() === `agent:${agent}` && (state === "running" || state === "stopped"))
    .toSorted((a, b) => createdAt(b) - createdAt(a));
  return own.filter((app, at) => own.findIndex(({ name }) => name === app.name) === at);
}
