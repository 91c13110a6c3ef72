import type { AgentId } from "#shared/agent-context.ts";

/** What the agents are called; no language has another name for them. */
export const AGENT_NAMES: Record<AgentId, string> = { codex: "Codex", claude_code: "Claude Code" };
