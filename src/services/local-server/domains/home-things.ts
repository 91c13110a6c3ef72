import { anything, filledText, openRecord, or, type ReadBy, record, text } from "#shared/readers.ts";
import { RECORD_ANSWER } from "../answer-limits.ts";
import { call, type CallLimits, domain, path } from "../device-call.ts";
import { unwrapped } from "./hardware-answer.ts";
import { isTrue, rowsOf, words } from "./readers.ts";

const HARDWARE = "/api/v1/hardware-connectors";
const CAMERAS = `${HARDWARE}/cameras`;
const CONNECTIONS = "/api/v1/hardware/protocol/connections";
const SPEAKERS = "/api/v1/voice-endpoints";

const SHORT_MS = 5000;
const LONG_MS = 10_000;
/** A thing that sleeps takes a while to answer its device. */
const TEST_MS = 30_000;
const LARGEST_PICTURE = 4 * 1024 * 1024;
const MOST = 256;

const camera = openRecord({
  camera_id: filledText(128),
  name: words(128),
  enabled: isTrue,
  status: words(64),
  host: words(256),
});
export type HardwareCamera = ReadBy<typeof camera>;

const connection = openRecord({
  connection_id: filledText(128),
  adapter_id: words(128),
  display_name: words(128),
  status: words(64),
  security_state: words(64),
});
/** A server of the user's own that the device signs in to. */
export type ProtocolConnection = ReadBy<typeof connection>;
const connectionSettings = openRecord({
  connection_id: filledText(128),
  adapter_id: words(128),
  display_name: words(128),
  endpoint: words(512),
  remote_root: or(text(512), "/"),
  username: words(256),
  requested_access: words(16),
});
export type ProtocolConnectionSettings = ReadBy<typeof connectionSettings>;

const level = record({ level: filledText(32) });

/** One thing at home, or the answer that holds it under its own name. */
const CAMERA = { maxBytes: RECORD_ANSWER, reads: unwrapped(camera), timeoutMs: LONG_MS };
const CONNECTION = { maxBytes: RECORD_ANSWER, reads: unwrapped(connection), timeoutMs: LONG_MS };
const RAW = { maxBytes: RECORD_ANSWER, reads: unwrapped(anything), timeoutMs: SHORT_MS };

type Body = Record<string, unknown>;
type Access = "off" | "read" | "write";

/** Hardware that the user connects to the device. What it takes to sign in is sent, and never comes back. */
export const createHomeThingsDomain = domain({
  getHardwareCatalogue: (limits: CallLimits = {}) => call("GET", `${HARDWARE}/catalog`, { ...RAW, ...limits }),

  listHardwareCameras: (limits: CallLimits = {}) =>
    call("GET", CAMERAS, {
      ...limits,
      maxBytes: RECORD_ANSWER,
      timeoutMs: LONG_MS,
      reads: unwrapped(rowsOf("cameras", camera, MOST)),
    }),
  /** The device keeps a camera that it could sign in to, and answers what it sees. */
  testHardwareCameraDraft: (body: Body) =>
    call("POST", `${CAMERAS}/test-draft`, {
      body,
      timeoutMs: TEST_MS,
      maxBytes: LARGEST_PICTURE,
      reads: unwrapped(record({ camera, preview_data_uri: or(text(LARGEST_PICTURE), "") })),
    }),
  setHardwareCameraEnabled: (id: string, enabled: boolean) =>
    call("PUT", CAMERAS + path`/${id}/enabled`, { ...CAMERA, body: { enabled } }),
  deleteHardwareCamera: (id: string) => call("DELETE", CAMERAS + path`/${id}`, { timeoutMs: LONG_MS }),

  getHardwareAgentAccess: (kind: "cameras" | "printers", agentId: string) =>
    call("GET", HARDWARE + path`/${kind}/agents/${agentId}/access`, { timeoutMs: SHORT_MS, reads: unwrapped(level) }),
  setHardwareAgentAccess: (kind: "cameras" | "printers", agentId: string, access: Access) =>
    call("PUT", HARDWARE + path`/${kind}/agents/${agentId}/access`, {
      body: { level: access },
      timeoutMs: SHORT_MS,
      reads: unwrapped(level),
    }),

  listProtocolConnections: () =>
    call("GET", CONNECTIONS, {
      maxBytes: RECORD_ANSWER,
      timeoutMs: SHORT_MS,
      reads: unwrapped(rowsOf("connections", connection, MOST)),
    }),
  createProtocolConnection: (body: Body) =>
    call("POST", CONNECTIONS, {
      ...CONNECTION,
      body,
      unreadable: "PROTOCOL_CONNECTION_RESPONSE_INVALID",
    }),
  testProtocolConnection: (id: string) => call("POST", CONNECTIONS + path`/${id}/test`, CONNECTION),
  getProtocolConnectionSettings: (id: string) =>
    call("GET", CONNECTIONS + path`/${id}`, {
      maxBytes: RECORD_ANSWER,
      timeoutMs: SHORT_MS,
      reads: unwrapped(connectionSettings),
    }),
  updateProtocolConnection: (id: string, body: Body) =>
    call("PUT", CONNECTIONS + path`/${id}`, { ...CONNECTION, body }),
  deleteProtocolConnection: (id: string) => call("DELETE", CONNECTIONS + path`/${id}`, { timeoutMs: SHORT_MS }),

  listVoiceEndpoints: () => call("GET", SPEAKERS, RAW),
  openVoicePairing: (agentId: string) =>
    call("POST", `${SPEAKERS}/pairing-sessions`, {
      ...RAW,
      body: { default_agent_id: agentId },
    }),
  renameVoiceEndpoint: (id: string, body: { display_name: string; default_agent_id: string }) =>
    call("PUT", SPEAKERS + path`/${id}`, { ...RAW, body }),
  setVoiceEndpointMuted: (id: string, muted: boolean) =>
    call("POST", SPEAKERS + path`/${id}/mute`, { ...RAW, body: { muted } }),
  revokeVoiceEndpoint: (id: string) => call("DELETE", SPEAKERS + path`/${id}`, { timeoutMs: SHORT_MS }),
});
