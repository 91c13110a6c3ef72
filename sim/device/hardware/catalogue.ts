const KINDS = [
  ["camera", "camera_settings", "hardware_camera", "read"],
  ["printer3d", "printer3d_settings", "hardware_printer3d", "read"],
  ["tv", "tv_display_settings", "", "write"],
  ["voice_terminal", "voice_terminal_settings", "", "read"],
  ["pc_node", "pc_node_settings", "hardware_pc_node", "write"],
] as const;

const capability = (id: string, access: string) => ({
  capability_id: id,
  access_level: access,
  action_id: id,
  risk_level: access === "read" ? "low" : "medium",
  requires_approval: access !== "read",
});

const entryOf = ([kind, setup_kind, target_kind, access_level]: (typeof KINDS)[number], at: number) => ({
  connector_key: kind,
  sort_order: at,
  resource_kind: kind,
  setup_kind,
  label_key: `connectors.catalog.${kind}.title`,
  description_key: `connectors.catalog.${kind}.description`,
  icon_key: kind,
  enabled: true,
  review_state: "verified",
  capabilities: [capability(`${kind}_use`, access_level)],
  authorization: { target_kind, target_id_mode: "resource_id", access_level },
});

const ADAPTERS = [
  {
    id: "smb",
    name: "Windows folder",
    scheme: "smb",
    port: 445,
    needsPath: true,
    words: ["files_read", "files_write"],
  },
  { id: "webdav", name: "WebDAV", scheme: "https", port: 443, needsPath: false, words: ["files_read", "files_write"] },
  { id: "ssh", name: "SSH", scheme: "ssh", port: 22, needsPath: false, words: ["shell"] },
];

const adapterOf = ({ id, name, scheme, port, needsPath, words }: (typeof ADAPTERS)[number], at: number) => ({
  connector_key: `protocol_${id}`,
  sort_order: 10 + at,
  resource_kind: "protocol_endpoint",
  setup_kind: "protocol_settings",
  label_key: `connectors.catalog.${id}.title`,
  description_key: `connectors.catalog.${id}.description`,
  icon_key: id === "ssh" ? "terminal" : "folder",
  enabled: true,
  review_state: "verified",
  contract_version: 1,
  adapter_id: id,
  display_name: name,
  endpoint_scheme: scheme,
  default_port: port,
  transport_security: "encrypted",
  endpoint_path_required: needsPath,
  private_network_only: true,
  auth_methods: ["password"],
  capabilities: words.map((word) => capability(word, word === "files_read" ? "read" : "write")),
  authorization: { target_kind: "hardware_protocol", target_id_mode: "connection_id", access_level: "read" },
});

/** What a device can be told to use at home. */
export const hardwareCatalogue = {
  schema_version: "1",
  generation: 4,
  connectors: [...KINDS.map(entryOf), ...ADAPTERS.map(adapterOf)],
};
