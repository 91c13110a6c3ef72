type Variable = { key: string; label: string; default?: string };
type Template = {
  id: string;
  version: string | number;
  kind: "custom_api" | "custom_mcp";
  name: string;
  variables: Variable[];
  draft: Record<string, unknown>;
};

/** What many people set up, with places for what is different for each. */
export const TEMPLATES: readonly Template[] = [
  {
    id: "home-assistant",
    version: 2,
    kind: "custom_api",
    name: "Home Assistant",
    variables: [{ key: "host", label: "Address", default: "http://homeassistant.local:8123" }],
    draft: {
      name: "Home Assistant",
      base_url: "{host}",
      endpoint_path: "/api/states",
      method: "GET",
      auth_kind: "bearer",
      tool_name: "list_states",
      description: "What every thing at home is doing",
    },
  },
  {
    id: "weather",
    version: "1",
    kind: "custom_api",
    name: "Weather of a place",
    variables: [{ key: "place", label: "Place", default: "Lake Velen" }],
    draft: {
      name: "Weather in {place}",
      base_url: "https://weather.example",
      endpoint_path: "/forecast",
      method: "GET",
      auth_kind: "none",
      tool_name: "forecast",
      description: "The weather in {place}",
    },
  },
  {
    id: "notes-folder",
    version: "1",
    kind: "custom_mcp",
    name: "A folder with notes",
    variables: [{ key: "folder", label: "Folder", default: "/data/notes" }],
    draft: {
      name: "Notes in {folder}",
      url: "stdio://demo-tools",
      transport: "stdio",
      bridge_config: { command: "demo-tools", args: ["--folder", "{folder}"], env_keys: ["HOME"] },
      auth_kind: "none",
    },
  },
];

function filled(value: unknown, variables: Record<string, unknown>): unknown {
  if (typeof value === "string") {
    return value.replaceAll(/\{(\w+)\}/g, (whole, key: string) =>
      Object.hasOwn(variables, key) ? String(variables[key]) : whole,
    );
  }
  if (Array.isArray(value)) return value.map((one) => filled(one, variables));
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, filled(inner, variables)]));
}

export const draftOf = ({ id, version, kind, draft }: Template, variables: Record<string, unknown>) => ({
  ...(filled(draft, variables) as object),
  kind,
  template_id: id,
  template_version: version,
});
