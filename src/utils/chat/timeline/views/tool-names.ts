import "#src/i18n/chat.ts";
import { extractHumanizedToolLabel, firstString, parseToolArgs } from "./tool-arguments.ts";

const KNOWN_TOOLS = [
  "app_data",
  "browser",
  "clarify",
  "cronjob",
  "delegate_task",
  "execute_code",
  "feishu",
  "home",
  "image_generate",
  "kanban",
  "memory",
  "patch",
  "read_document",
  "read_file",
  "search_files",
  "session_search",
  "skill_view",
  "terminal",
  "text_to_speech",
  "todo",
  "vision_analyze",
  "web_fetch",
  "web_search",
  "write_file",
  "yb",
] as const;
const VIDEO_TOOLS = ["video_probe", "video_cut", "video_join", "video_subtitle", "video_render"] as const;

export type ToolTextKey =
  `chat:tools.${(typeof KNOWN_TOOLS)[number] | (typeof VIDEO_TOOLS)[number] | "video_edit" | "fallback"}`;
export type TranslateTool = (key: ToolTextKey) => string;
export type KnownTool = (typeof KNOWN_TOOLS)[number];

const TOOL_LABEL_ALIASES: ReadonlyMap<string, KnownTool> = new Map(
  Object.entries({
    terminal: "bash shell run_command run_shell process",
    execute_code: "python run_code code_interpreter",
    read_file: "read read-file cat",
    write_file: "write write-file create_file",
    patch: "edit edit_file apply_patch",
    search_files: "file_search grep glob find_files",
    web_search: "search search_web",
    web_fetch: "fetch open_url",
    vision_analyze: "view_image read_image",
    image_generate: "generate_image",
    cronjob: "schedule",
  } satisfies Partial<Record<KnownTool, string>>).flatMap(([tool, names]) =>
    names.split(" ").map((name) => [name, tool as KnownTool] as const),
  ),
);

const PREFIX_KEY: readonly (readonly [string, KnownTool])[] = [
  ["kanban_", "kanban"],
  ["ha_", "home"],
  ["feishu_", "feishu"],
  ["yb_", "yb"],
  ["browser_", "browser"],
];

/** The tool whose texts stand for this one; undefined for tools that only have their own name. */
export function knownToolOf(name: string): KnownTool | undefined {
  const key = name.trim().toLowerCase();
  const known = KNOWN_TOOLS.find((tool) => tool === key);
  return TOOL_LABEL_ALIASES.get(key) ?? known ?? PREFIX_KEY.find(([prefix]) => name.startsWith(prefix))?.[1];
}

/** Tools of connectors keep their own names, so that they can be told apart. */
export function getToolDisplayName(name: string | undefined, translate: TranslateTool): string {
  if (!name?.trim()) return translate("chat:tools.fallback");
  if (name.trim().toLowerCase() === "discord") return "Discord";
  const known = knownToolOf(name);
  return known ? translate(`chat:tools.${known}`) : name;
}

const SKILL_ARGUMENTS = ["name", "skill", "slug", "skill_slug"];
const VIDEO_EDIT_SKILL = /(?:^|[\\/])video-edit-workflow(?:-vorn)?(?:$|[\\/])/i;

export function isVideoEditSkillReference(value: string | undefined): boolean {
  const text = value?.trim() ?? "";
  if (VIDEO_EDIT_SKILL.test(text)) return true;
  const args = parseToolArgs(text);
  return [...SKILL_ARGUMENTS, "command", "preview"].some((name) =>
    VIDEO_EDIT_SKILL.test(firstString(args, name)?.trim() ?? ""),
  );
}

export function canonicalVideoToolName(name = ""): (typeof VIDEO_TOOLS)[number] | "" {
  const key = name.trim().toLowerCase();
  const isTool = (tool: string) =>
    key === tool || key.endsWith(`__${tool}`) || (key.startsWith("mcp_") && key.endsWith(`_${tool}`));
  return VIDEO_TOOLS.find(isTool) ?? "";
}

/** What a call does, in words that its raw arguments don't have. */
export function getToolSemanticLabel(
  name: string,
  args: string | undefined,
  translate: TranslateTool,
): string | undefined {
  const humanized = extractHumanizedToolLabel(args);
  const named = (tool: string) => name === tool || name.toLowerCase().endsWith(`__${tool}`);
  const naming = named("skill_view") ? SKILL_ARGUMENTS : named("terminal") ? ["command", "preview"] : undefined;
  if (naming) {
    const reference = firstString(parseToolArgs(args), ...naming) ?? humanized ?? args;
    if (isVideoEditSkillReference(reference)) return translate("chat:tools.video_edit");
  }
  if (humanized && !canonicalVideoToolName(humanized)) return humanized;
  const video = canonicalVideoToolName(humanized ?? name);
  return video ? translate(`chat:tools.${video}`) : undefined;
}
