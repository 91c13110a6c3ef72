export const DEFAULT_AGENTS_LABEL = "Agents";
export const DEFAULT_MY_FILES_LABEL = "My files";

/** Where devices have kept the user's files and the agents' homes so far. Their own list of spaces comes first. */
export const USER_ROOTS = ["/volume1/subvol/data", "/volume1/data", "/data/user"];
export const AGENT_ROOTS = ["/volume1/subvol/agents/data", "/volume1/agents/data", "/data/agents/data", "/data/agents"];

export const cleanRootLabel = (label: string | undefined, fallback: string): string =>
  label?.replace(/^\/+|(?<!\/)\/+$/g, "") || fallback;
