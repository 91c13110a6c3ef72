import { expect, test } from "vitest";
import type { LocalServerClient } from "../client.ts";
import { clientForTest } from "#test/support/device-client.ts";

type Row = [
  what: string,
  request: string,
  data: unknown,
  ask: (client: LocalServerClient) => Promise<unknown>,
  read: unknown,
];

const night = { enabled: false, start: "23:00", end: "07:00", brightness: 30 };
const light = { mode: "brand-default", color: "#FFFFFF", effect: "breathe", period_ms: 0, brightness: 50, night };
const source = {
  source_id: "s",
  target_path: "/t",
  agent: "codex",
  status: "moved",
  last_status: "",
  last_run: { status: "x" },
};
const session = { id: "", site_id: "", profile_id: "" };
const guide = {
  supported: true,
  state: "ready",
  reader_version: 1,
  software_protocol: 2,
  bundle_sha256: "a".repeat(64),
  version: "2026.12.1",
  agent_id: "a",
  apply_state: "using_local",
  applied_version: "2026.11.0",
  applied_sha256: "b".repeat(64),
};
const view = { viewport: { width: 4000, height: 100 }, page_zoom: 0.3, zoom_mode: "auto", fit_state: "odd" };

// Answers of older, newer and damaged devices, each with what the caller gets to see.
test.each<Row>([
  [
    "a folder's numbers as text",
    "POST /api/v1/file/list",
    { content: [{ filename: "a", path: "/a", size: "70000000000", created_at: 1, updated_at: "2" }], total: "31" },
    (client) => client.getFileList("/"),
    {
      content: [
        { filename: "a", path: "/a", is_dir: false, size: 70_000_000_000, file_type: 10, created_at: 1, updated_at: 2 },
      ],
      total: 31,
    },
  ],
  [
    "a folder without its total",
    "POST /api/v1/file/index/dblist",
    { items: [{ path: "/a" }], total: null },
    (client) => client.nasFileIndexDBList({ types: [1] }),
    { items: [{ path: "/a", name: "" }], total: 1 },
  ],
  [
    "a pet whose photos are counted under one of two names",
    "GET /api/v1/file/face/clusters",
    { clusters: [{ id: 7, name: "Momo", size: 12 }] },
    async (client) =>
      (await client.listFaceClusters({ type: "pet" })).clusters.map(({ photo_count, size }) => [photo_count, size]),
    [[undefined, 12]],
  ],
  ["light", "GET /api/v1/system/led-ambient", null, (client) => client.getAmbientLightSettings(), light],
  [
    "light",
    "GET /api/v1/system/led-ambient",
    { color: " #a1b2c3 ", brightness: 250, period_ms: -5.5, night: { start: "7:5", end: "7:05", enabled: 1 } },
    (client) => client.getAmbientLightSettings(),
    { ...light, color: "#A1B2C3", brightness: 100, night: { ...night, end: "07:05" } },
  ],
  [
    "browser",
    "GET /api/v1/browser/status",
    {
      enabled: true,
      available: 1,
      active_tabs: -3.7,
      active_sessions: "2",
      capabilities: { manual: true, takeover: false },
      modes: ["manual", " live_view.foreground.v1 ", 5, " "],
    },
    (client) => client.getBrowserStatus(),
    { enabled: true, available: false, active_tabs: 0, capabilities: ["manual", "live_view.foreground.v1"] },
  ],
  [
    "browser",
    "GET /api/v1/browser/status",
    {},
    (client) => client.getBrowserStatus(),
    { enabled: false, available: false },
  ],
  [
    "browser session",
    "GET /api/v1/browser/sessions/b%2F1",
    { id: 5, status: "running", viewer_url: "https://x/", view, control: { a: 1 }, control_v2: { b: 2 } },
    (client) => client.getBrowserSession("b/1"),
    {
      ...session,
      status: "running",
      viewer_url: "https://x/",
      control: { b: 2 },
      view: { viewport: { width: 4000, height: 100 }, page_zoom: 0.3, zoom_mode: "auto" },
    },
  ],
  [
    "browser session",
    "POST /api/v1/browser/sessions/b/stop",
    { view: { ...view, page_zoom: 3.5 }, live_url: "/live" },
    (client) => client.stopBrowserSession("b"),
    { ...session, live_url: "/live" },
  ],
  [
    "agents",
    "GET /api/v1/agent/agents",
    [{ id: "main", name: "Tolv", description: 5, mood: "good" }, { id: "", name: "x" }, null],
    (client) => client.getAgents(),
    [{ id: "main", name: "Tolv", mood: "good" }],
  ],
  [
    "agents",
    "GET /api/v1/agent/agents",
    [{ id: "main", name: null }, { id: "a1" }, { name: "Nobody" }],
    (client) => client.getAgents(),
    [
      { id: "main", name: "" },
      { id: "a1", name: "" },
    ],
  ],
  [
    "agent",
    "PUT /api/v1/agent/agents/main",
    { id: "main" },
    (client) => client.updateAgent("main", { name: "" }),
    { id: "main", name: "" },
  ],
  ["agent", "PUT /api/v1/agent/agents/main", null, (client) => client.updateAgent("main", { name: "" }), null],
  ["share", "PUT /api/v1/dav/state", null, (client) => client.setDavState(true), {}],
  ["access", "PUT /api/v1/agent/agents/a/data-access", null, (client) => client.setAgentDataAccess("a", "off"), {}],
  ["scan", "POST /api/v1/file/storage/scan", null, (client) => client.triggerStorageScan(), { status: "" }],
  [
    "configuration",
    "GET /api/v1/agent/agents/main/configs",
    [{ file_key: "SOUL", content: "Be kind." }, { file_key: "USER", content: null }, { content: "x" }, "SOUL"],
    (client) => client.listAgentConfigs("main"),
    [{ file_key: "SOUL", content: "Be kind." }, { file_key: "USER" }],
  ],
  [
    "profile",
    "GET /api/v1/agent/agents/main/profile",
    { user: [{ title: 5, body: "Likes tea", at: 1 }, null], mood: "good" },
    (client) => client.getAgentProfile("main"),
    { user: [{ body: "Likes tea", at: 1 }], memory: [], mood: "good" },
  ],
  [
    "session model",
    "PUT /api/v1/agent/agents/main/sessions/s/model",
    undefined,
    (client) => client.setSessionModel("main", "s", "m"),
    {},
  ],
  [
    "session model",
    "DELETE /api/v1/agent/agents/main/sessions/s/model",
    null,
    (client) => client.deleteSessionModel("main", "s"),
    {},
  ],
  ["agents", "GET /api/v1/agent/agents", null, (client) => client.getAgents(), []],
  ["apps", "GET /api/v1/apps", null, (client) => client.listNasApps(), []],
  ["no drafts", "GET /api/v1/apps", [{ id: "7", name: "notes" }], (client) => client.listNasAppDrafts(), []],
  [
    "a library without pictures",
    "POST /api/v1/file/index/time-buckets",
    { time_buckets: null, total: 0 },
    (client) => client.nasFileIndexTimeBuckets({}),
    { time_buckets: [], total: 0 },
  ],
  [
    "import",
    "GET /api/v1/agent-import/capabilities",
    { protocol_version: "2", sources: ["a", 5, "b".repeat(200)] },
    (client) => client.getAgentImportCapabilities(),
    { protocol_version: -1, sources: ["a"], transports: [] },
  ],
  [
    "transfer",
    "GET /api/v1/agent-import/transfers",
    null,
    (client) => client.getAgentImportTransferFlow("t"),
    undefined,
  ],
  [
    "connectors",
    "GET /api/v1/connectors/chat-capabilities",
    { capabilities: ["x"], guide_status: { supported: true, state: "odd" } },
    (client) => client.getChatConnectorCapabilitySnapshot({ agentId: "a" }),
    { capabilities: ["x"], guide_status: undefined },
  ],
  [
    "channels",
    "GET /api/v1/channel/summary",
    { capabilities: ["device_im_v1", 5], channels: [{ kind: "slack" }, null] },
    (client) => client.getChannelSummary("main"),
    {
      capabilities: ["device_im_v1"],
      channels: [{ kind: "slack", configured: false, paired_owner: false, status: "", supported: false }],
    },
  ],
  [
    "connector guide",
    "GET /api/v1/connectors/chat-capabilities",
    { capabilities: [], guide_status: { ...guide, region: "mars", applied_source: "cloud", more: 1 } },
    (client) => client.getChatConnectorCapabilitySnapshot({ agentId: "a" }),
    { capabilities: [], guide_status: { ...guide, applied_source: "cloud" } },
  ],
  [
    "connector guide of another agent",
    "GET /api/v1/connectors/chat-capabilities",
    { capabilities: [], guide_status: guide },
    (client) => client.getChatConnectorCapabilitySnapshot({ agentId: "b" }),
    { capabilities: [], guide_status: undefined },
  ],
  [
    "connector guide with a damaged bundle",
    "GET /api/v1/connectors/chat-capabilities",
    { capabilities: [], guide_status: { ...guide, bundle_sha256: "A".repeat(64) } },
    (client) => client.getChatConnectorCapabilitySnapshot({ agentId: "a" }),
    { capabilities: [], guide_status: undefined },
  ],
  [
    "folder",
    "POST /api/v1/file/list",
    { content: [{ path: "/a", filename: "a", size: "big", extra: 1 }, { path: "" }], total: 1 },
    (client) => client.getFileList("/"),
    {
      content: [
        { path: "/a", filename: "a", extra: 1, is_dir: false, size: 0, file_type: 10, created_at: 0, updated_at: 0 },
      ],
      total: 1,
    },
  ],
  [
    "made files",
    "GET /api/v1/chat/agents/a/produced-files",
    { sessions: [{ session_id: "s", truncated: true, files: [{ path: "/a", name: "a" }, { path: "/b" }] }, {}] },
    (client) => client.listProducedFiles("a"),
    {
      sessions: [
        {
          session_id: "s",
          session_title: "",
          updated_at: 0,
          truncated: true,
          files: [{ path: "/a", name: "a", size: 0, mtime: 0 }],
        },
      ],
      next_cursor: "",
    },
  ],
  [
    "tag",
    "POST /api/v1/file/tags/files/list",
    { content: "none", size: "5" },
    (client) => client.listFilesByTag("7", { index: 2 }),
    { total: 0, content: [], index: 2, size: 50 },
  ],
  [
    "sources",
    "GET /api/v1/context-import/sources",
    { root: "/data/context", sources: [source, { ...source, target_path: "" }, { ...source, last_status: "odd" }] },
    (client) => client.listContextImportSources(),
    {
      root: "/data/context",
      sources: [
        expect.objectContaining({ agent: "codex", status: "unknown", last_status: "", last_run: null, device_key: "" }),
        expect.objectContaining({ last_status: "unknown" }),
      ],
    },
  ],
  [
    "guide",
    "GET /api/v1/onboarding/sessions/s",
    {
      session_id: "s",
      step: "workData",
      options_multi_select: true,
      connector_recommendations: [1],
      context: { confirmedFacts: ["Ada", 5], openQuestions: "none" },
    },
    (client) => client.getOnboardingSession("s"),
    expect.objectContaining({
      step: "workData",
      display: "",
      extracted: {},
      options: [],
      options_multi_select: false,
      connector_recommendations: [],
      context: { confirmedFacts: ["Ada"], connectorEvidence: [], inferences: [], openQuestions: [] },
    }),
  ],
  [
    "daily trace",
    "GET /api/v1/onboarding/daily-trace",
    { result: "paused", updated_at: "9".repeat(70) },
    (client) => client.getOnboardingDailyTrace(),
    { result: "unknown", updated_at: "9".repeat(64) },
  ],
  [
    "delegations",
    "GET /api/v1/agents/a/delegations",
    {
      delegations: [
        {
          delegation_id: "d",
          task_count: 0,
          started: "s".repeat(90),
          tasks: [{ index: 0 }, { index: 32 }, { index: 1 }],
        },
        { delegation_id: "e", task_count: -4, session_id: "s1" },
        { delegation_id: "f", session_id: "other" },
        { delegation_id: "h", session_id: "" },
        { delegation_id: "g".repeat(161) },
        5,
      ],
    },
    (client) => client.listAgentDelegations("a", "s1"),
    [
      {
        delegation_id: "d",
        session_id: "s1",
        task_count: 2,
        started: "s".repeat(80),
        tasks: [{ index: 0 }, { index: 1 }],
      },
      { delegation_id: "e", session_id: "s1", task_count: 0, tasks: [] },
      { delegation_id: "h", session_id: "s1", task_count: 0, tasks: [] },
    ],
  ],
  [
    "log",
    "GET /api/v1/agents/a/delegations/live/d/tasks/0/log",
    { content: "x".repeat(300_000), next_offset: -1, eof: 1 },
    (client) => client.getDelegationTaskLog("a", "d", 0, -20),
    { content: "x".repeat(262_144), next_offset: 0, size: 0, eof: false },
  ],
  [
    "sessions",
    "GET /api/v1/chat/sessions",
    [{ id: "s", is_read: "yes" }, {}],
    (client) => client.listAllChatSessions(),
    [{ id: "s" }],
  ],
])("%s: %s answers what can be used", async (_, request, data, ask, read) => {
  const { client, answer } = await clientForTest();
  answer(request, data);
  expect(await ask(client)).toEqual(read);
});

type Refusal = [
  what: string,
  request: string,
  data: unknown,
  ask: (client: LocalServerClient) => Promise<unknown>,
  message: string,
];
const settings = {
  agent_id: "a",
  conversation_id: "c",
  config_revision: 3,
  connector_preferences: { mode: "off", targets: [] },
};

test.each<Refusal>([
  [
    "a guide at an unknown step",
    "GET /api/v1/onboarding/sessions/s",
    { session_id: "s", step: "x" },
    (client) => client.getOnboardingSession("s"),
    "invalid onboarding session response",
  ],
  [
    "an empty choice",
    "GET /api/v1/onboarding/daily-trace",
    { result: " " },
    (client) => client.getOnboardingDailyTrace(),
    "invalid onboarding daily trace response",
  ],
  [
    "an unfinished completion",
    "POST /api/v1/onboarding/sessions/s/complete",
    { status: "open" },
    (client) => client.completeOnboardingSession("s", {}),
    "onboarding completion was not acknowledged",
  ],
  [
    "too many capabilities",
    "GET /api/v1/connectors/chat-capabilities",
    { capabilities: Array(65).fill("x") },
    (client) => client.getChatConnectorCapabilities(),
    "conversation_settings_capability_invalid",
  ],
  [
    "an agent whose id is too long",
    "GET /api/v1/connectors/chat-capabilities",
    { capabilities: [] },
    (client) => client.getChatConnectorCapabilities({ agentId: "a".repeat(257) }),
    "conversation_settings_scope_invalid",
  ],
  [
    "settings of another conversation",
    "GET /api/v1/connectors/chat/agents/a/sessions/b/settings",
    settings,
    (client) => client.getConversationSettings("a", "b"),
    "conversation_settings_scope_mismatch",
  ],
  [
    "another revision",
    "PATCH /api/v1/connectors/chat/agents/a/sessions/c/settings",
    settings,
    (client) => client.replaceConversationConnectorPreferences("a", "c", 1, { mode: "off", targets: [] }),
    "conversation_settings_revision_mismatch",
  ],
  [
    "other preferences",
    "PATCH /api/v1/connectors/chat/agents/a/sessions/c/settings",
    settings,
    (client) => client.replaceConversationConnectorPreferences("a", "c", 2, { mode: "inherit", targets: [] }),
    "conversation_settings_persistence_mismatch",
  ],
  [
    "a model state without models",
    "GET /api/v1/agent/model-state",
    {},
    (client) => client.getAgentModelState("a b"),
    "the device named no models",
  ],
])("%s is refused", async (_, request, data, ask, message) => {
  const { client, answer } = await clientForTest();
  answer(request, data);
  await expect(ask(client)).rejects.toThrow(message);
});
