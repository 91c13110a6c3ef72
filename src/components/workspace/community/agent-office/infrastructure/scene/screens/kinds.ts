import { knownToolOf, type KnownTool } from "#src/utils/chat/timeline/views/tool-names.ts";
import type { TownMovementIntent, TownResident } from "../../../activities/movement.ts";
import type { OfficeAgentState } from "../../../domain/office-agent.ts";

/** What a screen can show, in the order in which they are painted. */
export const MONITOR_SCREENS = [
  "standby",
  "thinking",
  "workflow",
  "documents",
  "browser",
  "terminal",
  "media",
  "replying",
  "clarify",
  "done",
  "error",
  "neon-racer",
  "star-raider",
] as const;
export type MonitorScreen = (typeof MONITOR_SCREENS)[number];
export type MonitorPair = readonly [left: MonitorScreen, right: MonitorScreen];

const states: Readonly<Record<Exclude<OfficeAgentState, "tool">, MonitorScreen>> = {
  idle: "standby",
  thinking: "thinking",
  replying: "replying",
  clarify: "clarify",
  done: "done",
  error: "error",
};
/** What stands beside it: never the same twice while somebody works. */
const companions: Partial<Record<MonitorScreen, MonitorScreen>> = {
  standby: "standby",
  browser: "documents",
  replying: "documents",
  terminal: "browser",
  clarify: "browser",
  workflow: "terminal",
  error: "terminal",
};
const tools: Partial<Record<KnownTool, MonitorScreen>> = {
  terminal: "terminal",
  execute_code: "terminal",
  patch: "terminal",
  read_document: "documents",
  read_file: "documents",
  write_file: "documents",
  memory: "documents",
  search_files: "documents",
  session_search: "documents",
  feishu: "documents",
  browser: "browser",
  web_fetch: "browser",
  web_search: "browser",
  image_generate: "media",
  vision_analyze: "media",
  text_to_speech: "media",
};
/** Tools of connectors have names that nobody knows before. Some of their words tell enough. */
const words: readonly (readonly [MonitorScreen, RegExp])[] = [
  ["media", /(^|[^a-z])(image|photo|picture|video|audio|music|speech)s?([^a-z]|$)/],
  ["browser", /(^|[^a-z])(browser|web|url|website)s?([^a-z]|$)/],
  ["terminal", /(^|[^a-z])(terminal|shell|bash|command|code|python|sql)s?([^a-z]|$)/],
  ["documents", /(^|[^a-z])(file|folder|document|doc|pdf|sheet|note|page)s?([^a-z]|$)/],
];

function screenOfTool(name = ""): MonitorScreen {
  const key = name.trim().toLowerCase();
  const known = knownToolOf(key);
  if (known) return tools[known] ?? "workflow";
  return words.find(([, pattern]) => pattern.test(key))?.[0] ?? "workflow";
}
export function screensOf({
  visualState: state,
  toolName,
}: Pick<TownResident, "visualState" | "toolName">): MonitorPair {
  const first = state === "tool" ? screenOfTool(toolName) : states[state];
  return [first, companions[first] ?? "workflow"];
}

const games = ["neon-racer", "star-raider"] as const;

/** What stands on each workstation's screens, by its number. Whoever plays does it where it sits, not at home. */
export function workstationScreens(
  residents: Iterable<TownResident>,
  plans: ReadonlyMap<string, TownMovementIntent>,
  workstationOf: (slotId: string) => number | undefined,
): Map<number, MonitorPair> {
  const shown = new Map<number, MonitorPair>();
  const played: [number, MonitorPair][] = [];
  for (const resident of residents) {
    const { activity, phase, interactionSlotId = "" } = plans.get(resident.sourceAgentId) ?? {};
    const seat = activity === "desk" || activity === "gaming" ? workstationOf(interactionSlotId) : undefined;
    if (seat !== undefined && activity === "gaming" && phase === "performing") {
      const game = games[seat % games.length]!;
      played.push([seat, [game, game]]);
    }
    const own = activity === "desk" && seat !== undefined ? seat : resident.deskIndex;
    if (own !== undefined && resident.visualState !== "idle") shown.set(own, screensOf(resident));
  }
  // Work ends a game; who works has the screens.
  for (const [seat, game] of played) if (!shown.has(seat)) shown.set(seat, game);
  return shown;
}
