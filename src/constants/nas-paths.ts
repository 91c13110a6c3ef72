/** Where a device keeps the user's files. */
export const NAS_USER_ROOT = "/volume1/data";
/** Below it each agent has its folder. */
export const NAS_AGENT_ROOT_BASE = "/volume1/agents/orvell";
