import { expect, test } from "vitest";
import { normalizeOpenAPIReimportResponse } from "./cloud.ts";
import { applyEndpointToForm, endpointFromForm, parseEndpointList, rateLimitText, withEndpoint } from "./endpoints.ts";
import {
  type CustomConnectionFormState,
  customConnectionDraftToForm,
  customConnectionToForm,
  defaultCustomConnectionForm,
  FormFault,
  parseOptionalInteger,
  withRiskOfMethods,
} from "./form.ts";
import { listedTogether } from "./listing.ts";
import { parsePasted } from "./paste.ts";
import {
  buildCustomConnectionRequest,
  canonicalConnectorJSON,
  canReuseSavedDeviceCredentials,
  changeBodyOf,
  customConnectionRequiresInsecureConfirmation,
  markCustomConnectionInsecureTransportConfirmed,
  requiresSecretRotationConfirmation,
  startsProgram,
  withChanges,
} from "./payload.ts";
import { type CustomConnection, readCustomConnection, readListedConnection } from "./records.ts";

const api = (change: Partial<CustomConnectionFormState> = {}): CustomConnectionFormState => ({
  ...defaultCustomConnectionForm("custom_api"),
  name: "Garden",
  base_url: "https://garden.example",
  ...change,
});
const mcp = (change: Partial<CustomConnectionFormState> = {}): CustomConnectionFormState => ({
  ...defaultCustomConnectionForm("custom_mcp"),
  name: "Garden",
  url: "https://garden.example/mcp",
  ...change,
});

test.each<[what: string, form: CustomConnectionFormState, fault: string]>([
  ["no name", api({ name: " " }), "name: required"],
  ["no address", mcp({ url: "" }), "url: required"],
  ["a script for an address", api({ base_url: "javascript:alert(1)" }), "base_url: notAnAddress"],
  ["a password in the address", api({ base_url: "https://me:pw@garden.example" }), "base_url: notAnAddress"],
  ["half a list", api({ endpoints_json: "[{}" }), "endpoints_json: notJson"],
  ["numbers in a list", api({ endpoints_json: "[1]" }), "endpoints_json: notAList"],
  ["a number for a header", api({ request_headers_json: '{"a":1}' }), "request_headers_json: notAText"],
  ["a leading zero", api({ timeout_ms: "042" }), "timeout_ms: notANumber"],
  ["no program", mcp({ transport: "stdio" }), "bridge_config_json: noCommand"],
  ["a sign-in without a name", api({ auth_kind: "header", secret: "x" }), "auth_header_name: required"],
])("%s is told at its field, without what stands there", (_, form, fault) => {
  expect(() => buildCustomConnectionRequest(form)).toThrow(FormFault);
  expect(() => buildCustomConnectionRequest(form)).toThrow(fault);
});

test("an agent that proposes a connection can't call what it changes harmless", () => {
  const endpoints = (["DELETE", "GET", "POST"] as const).map((method) => ({
    method,
    endpoint_path: "/beds",
    risk_level: method === "POST" ? ("destructive" as const) : ("read" as const),
  }));
  const form = customConnectionDraftToForm(
    withRiskOfMethods({ kind: "custom_api", name: "Garden", method: "PUT", endpoints }),
  );
  const { endpoints: asked } = parseEndpointList(form.endpoints_json);
  expect([form.risk_level, ...asked.map(({ risk_level }) => risk_level)]).toEqual([
    "write",
    "destructive",
    "read",
    "destructive",
  ]);
});

test("a path never leads to another host", () => {
  const path = (endpoint_path: string) => buildCustomConnectionRequest(api({ endpoint_path }))["endpoint_path"];
  expect(["@evil.example", "//evil.example", "\\evil.example", " a"].map(path)).toEqual([
    "/@evil.example",
    "/evil.example",
    "/evil.example",
    "/a",
  ]);
});

test("an address without encryption is agreed to by itself", () => {
  const plain = buildCustomConnectionRequest(mcp({ url: " HTTP://192.168.1.2/mcp" }));
  const agreed = markCustomConnectionInsecureTransportConfirmed(plain);
  const needs = customConnectionRequiresInsecureConfirmation;
  expect([needs(plain), needs(agreed), needs(withChanges(agreed, { name: "x" }))]).toEqual([true, false, false]);
  expect(needs(withChanges(agreed, { url: "http://192.168.1.3/mcp" }))).toBe(true);
});

const saved = readCustomConnection({
  id: "c",
  kind: "custom_api",
  name: "Garden",
  status: "active",
  base_url: "https://garden.example",
  endpoint_path: "/plants",
  auth_kind: "header",
  auth_header_names: ["X-Key"],
  secret_configured: true,
  execution_location: "device",
  timeout_ms: 0,
  retry_count: 0,
  tool_defs: [{ name: "plants", description: "All plants" }],
}) as CustomConnection;

test("a stored credential goes only where it went before", () => {
  const form = customConnectionToForm(saved);
  expect([form.timeout_ms, form.retry_count, form.tool_name, form.secret]).toEqual(["", "0", "plants", ""]);
  const reuses = (change: Partial<CustomConnectionFormState>) =>
    canReuseSavedDeviceCredentials({ ...form, ...change }, saved);
  expect([{}, { name: "Other" }, { timeout_ms: "9" }].map(reuses)).toEqual([true, true, true]);
  const elsewhere = [
    { base_url: "https://evil.example" },
    { method: "POST" as const },
    { auth_headers_json: '{"X-Other":""}' },
    { secret: "new" },
  ];
  expect(elsewhere.map(reuses)).toEqual([false, false, false, false]);
  expect(requiresSecretRotationConfirmation({ ...form, auth_headers_json: '{"X-Key":"new"}' })).toBe(true);
  expect(requiresSecretRotationConfirmation(form)).toBe(false);
});

test("what the user has emptied is emptied where it is stored, which keeps all that isn't named", () => {
  const full = readCustomConnection({
    ...saved,
    auth_kind: "bearer",
    endpoints: [{ endpoint_path: "/plants", method: "DELETE", tool_name: "remove", description: "Removes" }],
    timeout_ms: 900,
    retry_count: 3,
  }) as CustomConnection;
  const form = customConnectionToForm(full);
  expect([form.method, form.tool_name]).toEqual(["GET", ""]);
  const emptied = { endpoints_json: "[]", timeout_ms: "", retry_count: "", description: "", tool_name: "" };
  const stored = { ...full, ...changeBodyOf(buildCustomConnectionRequest({ ...form, ...emptied })) };
  const again = customConnectionToForm({ ...stored, tool_defs: [] });
  expect(again).toMatchObject({ ...emptied, retry_count: "0" });
});

test("a program's variables go along as credentials, and only those that it gets", () => {
  const bridge_config_json = '{"command":"npx","env_keys":["KEY","HOME"]}';
  const program = mcp({ transport: "stdio", bridge_config_json });
  const sent = (change: Partial<CustomConnectionFormState>) => {
    const { auth_kind, auth_headers } = buildCustomConnectionRequest({ ...program, ...change });
    return [auth_kind, auth_headers];
  };
  expect(sent({ auth_headers_json: '{"KEY":"word","OTHER":"x","HOME":""}' })).toEqual(["header", { KEY: "word" }]);
  expect(sent({})).toEqual(["none", undefined]);
  // Those that are stored stay.
  expect(sent({ secret_configured: true })).toEqual(["header", undefined]);
});

test("a server that runs on a desktop already is reached at its address, and no program begins", () => {
  const form = mcp({
    transport: "local_desktop",
    url: "http://127.0.0.1:3000/mcp",
    bridge_config_json: '{"allowed_hosts":["127.0.0.1"]}',
  });
  expect([startsProgram(form), buildCustomConnectionRequest(form).url]).toEqual([false, form.url]);
  expect(startsProgram({ ...form, bridge_config_json: '{"command":"notes"}' })).toBe(true);
});

test("a server with very many tools stays in the list, with all others", () => {
  const tool_defs = Array.from({ length: 600 }, (_, at) => ({
    name: `tool_number_${at}`,
    description: "What it does, at length. ".repeat(12),
  }));
  const many = Array.from({ length: 200 }, (_, at) => ({ ...saved, id: `c${at}`, tool_defs }));
  const listed = listedTogether(many);
  expect([listed.length, listed[199]?.tool_total]).toEqual([200, 600]);
  expect(listedTogether(many.slice(0, 1))[0]?.tool_defs.length).toBeGreaterThan(64);
});

test("a draft's first address fills what it leaves open", () => {
  const endpoints = [{ endpoint_path: "/a", method: "POST" as const, tool_name: "a" }];
  expect(customConnectionDraftToForm({ kind: "custom_api", timeout_ms: 0, endpoints })).toMatchObject({
    endpoint_path: "/a",
    method: "POST",
    tool_name: "a",
    timeout_ms: "0",
  });
  expect(parseOptionalInteger(" 42 ", "timeout_ms")).toBe(42);
  expect(canonicalConnectorJSON({ b: [1, null], a: { d: undefined, c: null } })).toBe('{"a":{"c":null},"b":[1,null]}');
});

test("an address is added to a list that can be read, and takes the place of its older form", () => {
  const first = endpointFromForm(api({ endpoint_path: "/a", tool_name: "one" }))!;
  const list = withEndpoint("[]", first)!;
  const changed = withEndpoint(list, { ...first, tool_name: "two" });
  expect(parseEndpointList(changed!).endpoints.map(({ tool_name }) => tool_name)).toEqual(["two"]);
  expect(withEndpoint(`${list},`, first)).toBeUndefined();
  const shown: Record<string, unknown> = {};
  applyEndpointToForm(first, (field, value) => (shown[field] = value));
  expect(shown).toMatchObject({ endpoint_path: "/a", tool_name: "one", request_schema_json: "{}" });
  expect(["250ms", "0", "-5", "x"].map((text) => JSON.parse(rateLimitText(text)))).toEqual([
    { min_interval_ms: 250 },
    {},
    {},
    {},
  ]);
});

test.each<[text: string, kind: "custom_api" | "custom_mcp", draft: object]>([
  [
    `curl -sS -X POST 'https://api.garden.example/plants?area=south&api_key=s3cret99' \\\n -H "Authorization: Bearer abcdef123456" -H 'Accept: text/plain' -d '{"a":1}'`,
    "custom_api",
    {
      name: "garden.example",
      base_url: "https://api.garden.example",
      endpoint_path: "/plants?area=south",
      method: "POST",
      auth_kind: "bearer",
      request_headers: { Accept: "text/plain" },
    },
  ],
  ["curl -u ann:hunter2 garden.example", "custom_api", { auth_kind: "basic", auth_username: "ann" }],
  [
    `curl ^"https://api.garden.example/plants?area=south^&tall=1^" ^\r\n  -H ^"Accept: text/plain^" ^\r\n  -H ^"X-Api-Key: s3cret99^" ^\r\n  --data-raw ^"^{^\\^"a^\\^":1^}^"`,
    "custom_api",
    { endpoint_path: "/plants?area=south&tall=1", method: "POST", request_headers: { Accept: "text/plain" } },
  ],
  [
    "claude mcp add notes -s user -e NOTES_KEY=s3cret99 -e LEVEL=debug -- npx -y notes --all",
    "custom_mcp",
    {
      name: "notes",
      transport: "stdio",
      bridge_config: { command: "npx", args: ["-y", "notes", "--all"], env_keys: ["NOTES_KEY", "LEVEL"] },
    },
  ],
  [
    `claude mcp add --transport http garden https://garden.example/mcp --header "Authorization: Bearer s3cret99"`,
    "custom_mcp",
    { name: "garden", url: "https://garden.example/mcp", transport: "streamable_http" },
  ],
  [
    '[mcp_servers.notes]\ncommand = "npx"\nargs = ["-y", "notes"]\n[mcp_servers.notes.env]\nNOTES_KEY = "s3cret99"\n',
    "custom_mcp",
    { name: "notes", bridge_config: { command: "npx", args: ["-y", "notes"], env_keys: ["NOTES_KEY"] } },
  ],
  [
    '{"mcpServers":{"notes":{"command":"npx","args":["-y","notes"],"env":{"NOTES_KEY":"s3cret99"}}}}',
    "custom_mcp",
    {
      name: "notes",
      transport: "stdio",
      bridge_config: { command: "npx", args: ["-y", "notes"], env_keys: ["NOTES_KEY"] },
    },
  ],
  [
    '{"url":"https://m.example/mcp","headers":{"X-Api-Key":"s3cret99"}}',
    "custom_mcp",
    { auth_kind: "header", auth_header_name: "X-Api-Key" },
  ],
])("what was copied elsewhere comes without its credentials: %#", (text, kind, draft) => {
  const pasted = parsePasted(text, kind);
  expect(pasted.candidates).toMatchObject([draft]);
  expect(pasted.credentialRemoved).toBe(true);
  expect(JSON.stringify(pasted.candidates)).not.toMatch(/s3cret99|hunter2|abcdef123456/);
});

test.each([
  ["curl -XDELETE https://a.example/pots/1", "DELETE", "/pots/1", "destructive"],
  [`curl -sXPUT -H'Accept: text/plain' -d'{"a":1}' https://a.example/pots`, "PUT", "/pots", "write"],
  ["curl -G https://a.example/pots -d area=south --data-urlencode tall=1", "GET", "/pots?area=south&tall=1", "read"],
  ["curl --get -d area=south -m10 https://a.example/pots", "GET", "/pots?area=south", "read"],
  ["curl -fsSL https://a.example/pots", "GET", "/pots", "read"],
])("a command does what it did where it was copied: %s", (text, method, endpoint_path, risk_level) => {
  const [draft] = parsePasted(text, "custom_api").candidates;
  expect(draft).toMatchObject({ base_url: "https://a.example", method, endpoint_path, risk_level });
});

test("places for values stay in a path, and a server may be cut from the middle of a file", () => {
  const address = "https://garden.example/plants/{id}?day={day}";
  expect(parsePasted(address, "custom_api").candidates[0]?.endpoint_path).toBe("/plants/{id}?day={day}");
  const servers = parsePasted(
    '"notes": { "command": "notes" }, "pots": { "url": "https://pots.example" },',
    "custom_mcp",
  );
  expect(servers.candidates.map(({ name }) => name)).toEqual(["notes", "pots"]);
});

test.each<[what: string, text: string, drafts: object[]]>([
  [
    "comments, last commas, an entry that nobody has finished, and an address as people write it",
    `// My servers
    {
      "mcpServers": {
        "notes": { "command": "notes", "args": ["--at", "https://a.example//b, }",], }, /* at home */
        "later": { "type": "sse" },
        "pots": { "url": "pots.example/mcp" },
      },
    }`,
    [
      { name: "notes", bridge_config: { command: "notes", args: ["--at", "https://a.example//b, }"] } },
      { name: "pots", url: "https://pots.example/mcp" },
    ],
  ],
  ["an address alone", "localhost:3000/mcp", [{ url: "http://localhost:3000/mcp" }]],
  [
    "two credentials",
    '{"url":"https://m.example/mcp","headers":{"Authorization":"Bearer s3cret99","X-Api-Key":"abcdef123456","X-Area":"south"}}',
    [
      {
        auth_kind: "header",
        auth_header_name: "Authorization",
        auth_header_names: ["Authorization", "X-Api-Key"],
        request_headers: { "X-Area": "south" },
      },
    ],
  ],
])("settings of servers are read as people keep them: %s", (_, text, drafts) =>
  expect(parsePasted(text, "custom_mcp").candidates).toMatchObject(drafts),
);

test("nothing of a pasted line is run", () => {
  expect(() => parsePasted("curl https://a.example; rm -rf /", "custom_api")).toThrow("parse_failed");
  expect(() => parsePasted("wget https://a.example", "custom_api")).toThrow("unsupported");
});

test("a list carries hundreds of tools by their names alone", () => {
  const tool_defs = Array.from({ length: 600 }, (_, at) => ({ name: `tool_${at}`, description: "x".repeat(5000) }));
  const listed = readListedConnection({ ...saved, tool_defs, endpoints: [{}], request_schema: { a: 1 } });
  expect(JSON.stringify(listed).length).toBeLessThan(20_000);
  expect(listed?.request_schema).toBeUndefined();
});

test("conflicts of a new description count also where they are told as mere texts", () => {
  const diff = { added: [{ id: "a" }], conflicts: ["GET /beds", "POST /beds"] };
  expect(normalizeOpenAPIReimportResponse({ diff })).toMatchObject({ conflict_count: 2 });
  expect(normalizeOpenAPIReimportResponse({ diff, conflict_count: 1 })).toMatchObject({ conflict_count: 1 });
});
