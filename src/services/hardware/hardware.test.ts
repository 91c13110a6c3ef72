import { expect, test } from "vitest";
import { hardwareCatalogue } from "#sim/device/hardware/catalogue.ts";
import { LocalHttpError } from "#src/services/local-server/index.ts";
import { grantTargetForHardwareConnector, parseHardwareConnectorCatalog } from "./catalogue.ts";
import { listClientDevices, listKnownClients, normalizeClientDevice } from "./client-devices.ts";
import {
  protocolAdaptersOf,
  protocolEndpointFromHostPort,
  protocolEndpointHostPort,
  validateProtocolConnectionInput,
  validateProtocolConnectionInputInternal,
} from "./protocol.ts";
import { normalizeEndpoint, normalizePairingEndpoint, voiceTerminalPairingPayload } from "./voice-terminals.ts";

type Change = Record<string, unknown>;
const [camera] = hardwareCatalogue.connectors;
const entries = (...changes: Change[]) => changes.map((change) => ({ ...camera, ...change }));
const codeOf = (run: () => unknown): unknown => {
  try {
    return run();
  } catch (error) {
    return (error as Error).message;
  }
};

test("a catalogue is read whole or not at all", () => {
  const whole = parseHardwareConnectorCatalog({ data: hardwareCatalogue });
  expect(whole).toEqual(parseHardwareConnectorCatalog(hardwareCatalogue));
  const sorted = entries(
    { connector_key: "b", sort_order: 5 },
    { connector_key: "z", sort_order: 1 },
    { connector_key: "a", sort_order: 5 },
  );
  const { connectors } = parseHardwareConnectorCatalog({ ...hardwareCatalogue, connectors: sorted });
  expect(connectors.map(({ connector_key }) => connector_key)).toEqual(["z", "a", "b"]);
  const [capability] = camera!.capabilities;
  const refusals: [Change, string][] = [
    [{ schema_version: 1 }, "INVALID"],
    [{ connectors: entries({}, {}) }, "DUPLICATE_KEY"],
    [{ connectors: entries({}, {}, { capabilities: [4] }) }, "INVALID_CAPABILITY"],
    [{ connectors: entries({ capabilities: [{ ...capability, risk_level: "none" }] }) }, "INVALID_RISK_LEVEL"],
    [{ generation: 0 }, "INVALID_GENERATION"],
    [{ generation: 1.5 }, "INVALID_GENERATION"],
  ];
  for (const [change, code] of refusals)
    expect(codeOf(() => parseHardwareConnectorCatalog({ ...hardwareCatalogue, ...change }))).toBe(
      `HARDWARE_CONNECTOR_CATALOG_${code}`,
    );
});

test.each([
  [{ target_id_mode: "fixed", fixed_target_id: " one " }, "other", "one"],
  [{ target_id_mode: "resource_id" }, " garden ", "garden"],
  [{ target_id_mode: "resource_id" }, "g".repeat(241), undefined],
  [{ target_id_mode: "resource_id" }, "a\u0007b", undefined],
])("what a grant is about: %j of %j", (rule, id, target_id) => {
  const authorization = { target_kind: "hardware_camera", access_level: "read", ...rule };
  const found = codeOf(() => grantTargetForHardwareConnector({ authorization }, id));
  expect(found).toEqual(
    target_id
      ? { provider: `hardware_camera:${target_id}`, target_kind: "hardware_camera", target_id }
      : "HARDWARE_CONNECTOR_CATALOG_TARGET_ID_REQUIRED",
  );
});

const adapters = protocolAdaptersOf(parseHardwareConnectorCatalog(hardwareCatalogue));
const adapter = (id: string) => adapters.find(({ adapter_id }) => adapter_id === id)!;
const INVALID = "PROTOCOL_ENDPOINT_INVALID";

test.each([
  [" server.home ", " 445 ", "smb://server.home:445"],
  ["fd00::1", "445", "smb://[fd00::1]:445"],
  ["[fd00::1]", "445", "smb://[fd00::1]:445"],
  ["server", "80", "smb://server:80"],
  ["server/share", "445", INVALID],
  ["robin@server", "445", INVALID],
  ["smb://server", "445", INVALID],
  ["server", "0", INVALID],
  ["server", "65536", INVALID],
  ["server", "4x", INVALID],
  ["", "445", INVALID],
])("the address of a server: %j with port %j", (host, port, endpoint) => {
  expect(codeOf(() => protocolEndpointFromHostPort(host, port, adapter("smb")))).toBe(endpoint);
});

test("a form shows the address that is stored, and takes only what its adapter can do", () => {
  const read = (endpoint: string) => codeOf(() => protocolEndpointHostPort(endpoint, adapter("smb")));
  expect(read("smb://server")).toEqual({ host: "server", port: "445" });
  expect(read("SMB://[fd00::1]:80")).toEqual({ host: "fd00::1", port: "80" });
  expect([read("ssh://server"), read("smb://robin:secret@server"), read("smb://")]).toEqual([
    INVALID,
    INVALID,
    INVALID,
  ]);
  const input = {
    display_name: " Photos ",
    adapter_id: "smb",
    endpoint: "smb://server:445",
    remote_root: "/photos",
    username: "robin",
    secret: " s ",
    requested_access: "write" as const,
  };
  const check = (change: Change, id = "smb") =>
    codeOf(() => validateProtocolConnectionInput({ ...input, adapter_id: id, ...change }, adapter(id)));
  expect(check({})).toEqual({ ...input, display_name: "Photos" });
  expect(check({ remote_root: "/\\/" })).toBe("PROTOCOL_ROOT_INVALID");
  expect(check({ remote_root: "/photos/../../etc" })).toBe("PROTOCOL_ROOT_INVALID");
  expect(check({ endpoint: "ssh://server:22", remote_root: "../src" }, "ssh")).toMatchObject({ remote_root: "../src" });
  expect(check({ secret: "" })).toBe("PROTOCOL_SECRET_INVALID");
  expect(validateProtocolConnectionInputInternal({ ...input, secret: "" }, adapter("smb"), true).secret).toBe("");
  const reading = { ...adapter("smb"), capabilities: ["files_read"] };
  expect(codeOf(() => validateProtocolConnectionInput(input, reading))).toBe("PROTOCOL_ACCESS_INVALID");
});

const PAIR = "/api/v1/voice-terminal/v1/pair";
test.each([
  [`http://192.168.001.010:9000${PAIR}`, `http://192.168.1.10:9000${PAIR}`],
  [`http://10.0.0.5:8080${PAIR}`, `http://10.0.0.5:8080${PAIR}`],
  [`http://10.0.0.5:80${PAIR}`, undefined],
  [`http://10.0.0.5${PAIR}`, undefined],
  [`https://10.0.0.5:8080${PAIR}`, undefined],
  [`http://8.8.8.8:8080${PAIR}`, undefined],
  [`http://speaker.home:8080${PAIR}`, undefined],
  [`http://robin@10.0.0.5:8080${PAIR}`, undefined],
  [`http://10.0.0.5:8080${PAIR}?x=1`, undefined],
  [`http://10.0.0.5:8080${PAIR}#x`, undefined],
  [`http://[fd00::1]:8080${PAIR}`, undefined],
  [`http://10.0.0.5:8080/other`, undefined],
])("a speaker pairs only in the home's own network: %s", (address, normal) => {
  expect(normalizePairingEndpoint(address)).toBe(normal);
});

test("what a speaker reads, and what the device tells of one", () => {
  const [near, long] = [`http://10.0.0.5:8080${PAIR}`, "x".repeat(300)];
  expect(voiceTerminalPairingPayload("vp_1", [near, long, near, near, near])).toBe(
    `morvane-voice-terminal://pair/v1?code=vp_1${`&endpoint=http%3A%2F%2F10.0.0.5%3A8080${encodeURIComponent(PAIR)}`.repeat(3)}`,
  );
  const words = Array.from({ length: 20 }, (_, at) => ` word-${at} `);
  expect(normalizeEndpoint({ endpoint_id: 42, software_muted: "true", capabilities: words })).toMatchObject({
    endpoint_id: "42",
    display_name: "",
    software_muted: false,
    state: "unknown",
    capabilities: words.slice(0, 16).map((word) => word.trim()),
  });
});

test("phones and computers are read page by page, and from the beginning once they change meanwhile", async () => {
  const row = (change: Change) => ({ device_id: "a", device_type: "phone", display_name: "A", ...change });
  expect(normalizeClientDevice(row({ device_type: "tablet" }))).toBeUndefined();
  expect(normalizeClientDevice(row({ last_seen_at_ms: -5, status: "away", capabilities: ["x"] }))).toMatchObject({
    last_seen_at_ms: 0,
    status: "unknown",
    capabilities: [],
  });
  const page = { schema_version: "1", capability: "hardware.client_devices.v1", devices: [row({})] };
  const changed = new LocalHttpError(409);
  const answers = [changed, { ...page, capacity_reached: true, next_cursor: "2" }, page];
  const asked: unknown[] = [];
  const listClientDevicesPage = async ({ cursor }: { cursor?: string } = {}) => {
    asked.push(cursor);
    const answer = answers[asked.length - 1];
    if (answer instanceof Error) throw answer;
    return answer as Record<string, unknown>;
  };
  const { devices, partial } = await listClientDevices({ listClientDevicesPage });
  expect([asked, devices.length, partial]).toEqual([[undefined, undefined, "2"], 2, true]);
});

test.each([
  [404, ["Cellar"]],
  [500, undefined],
])("a device that answers %i to the newer list names its computers: %j", async (status, names) => {
  const listed = listKnownClients({
    listClientDevicesPage: () => Promise.reject(new LocalHttpError(status)),
    listHardwarePCNodes: async () => ({
      capability: "pc.node.v1",
      nodes: [{ node_id: "n1", display_name: "Cellar", platform: "windows", capabilities: ["pc.file.list"] }],
    }),
  });
  const shown = await listed.then(
    ({ devices }) => devices.map(({ display_name }) => display_name),
    () => undefined,
  );
  expect(shown).toEqual(names);
});
