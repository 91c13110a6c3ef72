import { homedir } from "node:os";
import { join } from "node:path";
import { AGENT_CONTEXT_AGENT_IDS, type AgentId } from "#shared/agent-context.ts";
import type { ConfigKind } from "../masking/scrub-config.ts";

/** The coding agents whose sessions can be found on this computer, and how each keeps them. */
export const AGENTS = AGENT_CONTEXT_AGENT_IDS;
export type { AgentId };

export type AgentHome = { path: string; origin: "default" | "environment" | "custom" };

type Rooms = {
  /** Where the agent keeps everything, below the user's folder, and the setting that moves it. */
  folder: string;
  setting: string;
  /** Folders that hold sessions, and how deep they lie. */
  sessionRoots: readonly string[];
  sessionDepth: number;
  sessionName: RegExp;
  contextRoots: readonly string[];
  rootFiles: Readonly<Record<string, ConfigKind | "text">>;
};

const UUID = "[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}";

export const ROOMS: Record<AgentId, Rooms> = {
  codex: {
    folder: ".codex",
    setting: "CODEX_HOME",
    sessionRoots: ["sessions", "archived_sessions"],
    sessionDepth: 4,
    sessionName: /^rollout-[\w.:-]{1,200}\.jsonl(\.zst)?$/i,
    contextRoots: ["skills", "memories", "rules"],
    rootFiles: { "AGENTS.md": "text", "config.toml": "codex-settings" },
  },
  claude_code: {
    folder: ".claude",
    setting: "CLAUDE_CONFIG_DIR",
    sessionRoots: ["projects"],
    sessionDepth: 1,
    sessionName: new RegExp(`^${UUID}\\.jsonl$`, "i"),
    contextRoots: ["skills", "memories", "rules"],
    rootFiles: { "CLAUDE.md": "text", "settings.json": "claude-settings" },
  },
};

export function resolveAgentHome(
  agent: AgentId,
  custom: string | undefined,
  environment: Readonly<Record<string, string | undefined>> = process.env,
  user = homedir(),
): AgentHome {
  if (custom) return { path: custom, origin: "custom" };
  const { folder, setting } = ROOMS[agent];
  const moved = environment[setting]?.trim();
  return moved ? { path: moved, origin: "environment" } : { path: join(user, folder), origin: "default" };
}

export const syncConfigKind = (agent: AgentId, rel: string): ConfigKind | undefined => {
  const kind = ROOMS[agent].rootFiles[rel];
  if (kind && kind !== "text") return kind;
  return agent === "codex" && rel.endsWith(".toml") ? "toml" : undefined;
};
