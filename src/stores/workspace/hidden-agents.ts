/** Agents that work for one app alone. They stand in no list, and speak only beside their app. */
export const hiddenAgents = new Set<string>();
