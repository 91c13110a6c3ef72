const TOOL_ICON_TYPES = [
  "canvas",
  "edit-file",
  "open-browser",
  "other-tool",
  "read-file",
  "run-command",
  "search",
  "thinking",
  "view-image",
] as const;
export type ToolIconType = (typeof TOOL_ICON_TYPES)[number];

const NAMES: Partial<Record<ToolIconType, string>> = {
  canvas: "canvas canvas_update image_generate generate_image draw",
  "edit-file": "write_file write-file write edit edit_file patch apply_patch create_file create_document",
  "open-browser": "web_fetch fetch open_url browse browser",
  "read-file": "read_file read-file read read_document list_files ls skill_view download_file",
  "run-command": "terminal execute_code run_command shell bash process",
  search: "web_search search search_files file_search grep glob session_search memory_search",
  thinking: "think reasoning todo clarify",
  "view-image": "view_image read_image vision_analyze image_view screenshot",
};

/** By the tool's name in lower case. A new tool gets its icon here. */
const TOOL_ICON_TYPE_BY_NAME: ReadonlyMap<string, ToolIconType> = new Map(
  TOOL_ICON_TYPES.flatMap((type) => (NAMES[type]?.split(" ") ?? []).map((name) => [name, type] as const)),
);

const TOOL_ICON_TYPE_BY_PREFIX: readonly (readonly [string, ToolIconType])[] = [
  ["browser_", "open-browser"],
  ["morvane_connector_", "other-tool"],
  ["mcp_", "other-tool"],
  ["kanban_", "other-tool"],
  ["feishu_", "other-tool"],
  ["yb_", "other-tool"],
  ["ha_", "other-tool"],
];

export function resolveToolIconType(name = ""): ToolIconType {
  const key = name.trim().toLowerCase();
  return (
    TOOL_ICON_TYPE_BY_NAME.get(key) ??
    TOOL_ICON_TYPE_BY_PREFIX.find(([prefix]) => key.startsWith(prefix))?.[1] ??
    "other-tool"
  );
}
