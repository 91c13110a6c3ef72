import { randomBytes } from "node:crypto";
import { inLanguageOf } from "../chinese/in-language.ts";
import type { Device } from "../device.ts";
import { rememberedFor } from "../remembered.ts";

type Stored = Record<string, unknown>;
/** Something in the device's network: where it answers, and what it wants to hear. */
type Thing = { host: string; port: number; name: string; secrets: Readonly<Record<string, string>>; scene?: string };

export type Camera = {
  camera_id: string;
  name: string;
  host: string;
  port: number;
  path: string;
  transport: string;
  enabled: boolean;
  status: "enabled" | "tested" | "connection_failed";
  source_revision: number;
};
export type Printer = Stored & { printer_id: string; name: string; provider: string; enabled: boolean; status: string };
export type Connection = Stored & { connection_id: string; display_name: string; adapter_id: string };
export type Speaker = Stored & { endpoint_id: string; display_name: string; software_muted: boolean };

const CAMERAS: readonly Thing[] = [
  { host: "192.168.1.41", port: 554, name: "Front door", secrets: { password: "door-2026" }, scene: "snow-house" },
  { host: "192.168.1.42", port: 554, name: "Garden", secrets: { password: "garden-2026" }, scene: "ducks" },
];
const PRINTERS: readonly (Thing & { provider: string })[] = [
  { provider: "bambu", host: "192.168.1.51", port: 8883, name: "Workshop", secrets: { access_code: "12345678" } },
  { provider: "moonraker", host: "192.168.1.52", port: 7125, name: "Cellar", secrets: {} },
  { provider: "octoprint", host: "192.168.1.53", port: 5000, name: "Attic", secrets: { api_key: "octo-2026" } },
  { provider: "prusalink", host: "192.168.1.54", port: 80, name: "Study", secrets: { api_key: "prusa-2026" } },
];
const SERVERS: readonly Thing[] = [
  { host: "192.168.1.60", port: 445, name: "Old server", secrets: { secret: "files-2026" } },
  { host: "192.168.1.61", port: 445, name: "Backup", secrets: { secret: "backup-2026" } },
];

const frontDoor: Camera = {
  camera_id: "front-door",
  name: "Front door",
  host: "192.168.1.41",
  port: 554,
  path: "",
  transport: "rtsp",
  enabled: true,
  status: "enabled",
  source_revision: 1,
};

/** What the labels call the secrets. */
const WRITTEN: Record<string, string> = { access_code: "access code", api_key: "API key", secret: "password" };

/** What a device knows of the things around it. */
export class Things {
  readonly cameras: Map<string, Camera>;
  readonly printers = new Map<string, Printer>();
  readonly connections = new Map<string, Connection>();
  readonly speakers = new Map<string, Speaker>();
  /** Whose health data a phone has brought. */
  readonly healthSources: { source_id: string; display_name: string; directory_name: string }[] = [];
  /** What an agent may do, by the kind of thing and the agent. */
  readonly access = new Map<string, string>();
  readonly television: Stored & { target_id: string; connection_state: string } = {
    target_id: "living-room",
    display_name: "Living room",
    protocol: "dlna",
    connection_state: "available",
    capabilities: ["image", "video"],
  };
  /** What is switched off, or has no power, by its address. */
  readonly away = new Set<string>();
  /** What lets everybody in, by its address. */
  readonly open = new Set<string>();
  readonly #device: Pick<Device, "language">;

  constructor(device: Pick<Device, "language">) {
    this.#device = device;
    this.cameras = new Map([[frontDoor.camera_id, { ...inLanguageOf(device, frontDoor) }]]);
    Object.assign(this.television, inLanguageOf(device, this.television));
  }
  #pairing: { code: string; agent: string; until: number } | undefined;

  /** Asks a thing itself. A device keeps its secrets, so that none is needed the second time. */
  ask(kind: "camera" | "printer" | "server", asked: Stored, isKnown: boolean): Thing | "unreachable" | "refused" {
    const list = { camera: CAMERAS, printer: PRINTERS, server: SERVERS }[kind];
    const thing = list.find(({ host, port }) => host === asked["host"] && port === asked["port"]);
    if (!thing || this.away.has(thing.host)) return "unreachable";
    if (this.open.has(thing.host)) return thing;
    const fits = ([name, secret]: [string, string]) => asked[name] === secret || (isKnown && !asked[name]);
    return Object.entries(thing.secrets).every(fits) ? thing : "refused";
  }

  /** Cameras of the network, with what it needs to begin with each. */
  found() {
    return CAMERAS.filter(({ host }) => !this.away.has(host)).map(({ host, port, name }) => {
      const known = [...this.cameras.values()].find((camera) => camera.host === host);
      return {
        candidate_id: known?.camera_id ?? `found-${host.replaceAll(".", "-")}`,
        type: "camera",
        name: known?.name ?? inLanguageOf(this.#device, name),
        capabilities: ["live", "motion"],
        connection_status: known?.enabled ? "connected" : "needs_setup",
        setup: { host, port },
      };
    });
  }

  /** What a camera sees: one of the films, or its cover. */
  sceneOf(host: string): string {
    return CAMERAS.find((camera) => camera.host === host)?.scene ?? "snow-house";
  }

  /** What stands on a label at the thing itself, where its owner would look for it. */
  labels(): { name: string; kind: "camera" | "printer" | "server"; address: string; secrets: string }[] {
    const all = [
      ...CAMERAS.map((one) => ["camera", one] as const),
      ...PRINTERS.map((one) => ["printer", one] as const),
    ];
    return [...all, ...SERVERS.map((one) => ["server", one] as const)].map(([kind, { name, host, port, secrets }]) => ({
      name: inLanguageOf(this.#device, name),
      kind,
      address: `${host}:${port}`,
      secrets: Object.entries(secrets)
        .map(([what, secret]) => `${WRITTEN[what] ?? what}: ${secret}`)
        .join(", "),
    }));
  }

  openPairing(agent: string, now: number): { code: string; until: number } {
    const pairing = { code: `vp_${randomBytes(16).toString("hex")}`, agent, until: now + 5 * 60_000 };
    this.#pairing = pairing;
    return pairing;
  }

  isPairing = (code: string): boolean => this.#pairing?.code === code;

  /** A speaker presents the code that it has read. */
  pair(code: string, name: string, now: number): boolean {
    const pairing = this.#pairing;
    if (pairing?.code !== code || pairing.until <= now) return false;
    this.#pairing = undefined;
    const endpoint_id = `voice-${randomBytes(4).toString("hex")}`;
    this.speakers.set(endpoint_id, {
      endpoint_id,
      display_name: name,
      state: "online",
      software_muted: false,
      physical_muted: false,
      default_agent_id: pairing.agent,
      capabilities: ["microphone", "speaker"],
      firmware_version: "1.4.0",
    });
    return true;
  }
}

export const thingsOf: (device: Device) => Things = rememberedFor("things", (device) => new Things(device), {
  forgets: ["away", "open"],
});
