import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { Device } from "../device.ts";
import { thingsOf } from "./things.ts";
import { inLanguageOf } from "../chinese/in-language.ts";
import { scenes } from "../files/drawn/scenes.ts";
import { rememberedFor } from "../remembered.ts";

type Stored = Record<string, unknown>;
export type Policy = Stored & { policy_id: string; camera_id: string; enabled: boolean };
type Recording = { camera_id: string; session_id: string; state: string; revision: number; retention_days: unknown };
type Film = { id: string; session_id: string; camera_id: string; bytes: number; started_at: string; ended_at: string };

const DAY = 24 * 3_600_000;

/** What the cameras of a device are watched for, what they noticed, and which of them record. */
export class Watching {
  readonly policies = new Map<string, Policy>();
  readonly events: (Stored & { event_id: string; camera_id: string })[] = [];
  readonly recordings = new Map<string, Recording>();
  /** What was recorded, the newest first. */
  readonly films: Film[] = [];
  /** When each recording began. */
  readonly since = new Map<string, number>();
  /** The next watch is taken on without the user's agreement, or isn't switched on at all. */
  fault: "forgets-consent" | "stays-off" | undefined;
  made = 0;
  readonly #device: Device;
  constructor(device: Device) {
    this.#device = device;
  }

  next(kind: string): string {
    return `${kind}-${++this.made}`;
  }

  begins(session_id: string): void {
    this.since.set(session_id, this.#device.world.now());
  }

  /** Keeps what was recorded: a film for each day. */
  keep({ session_id, camera_id }: Pick<Recording, "session_id" | "camera_id">): void {
    const until = this.#device.world.now();
    const bytes = this.filmOf(camera_id)?.length ?? 0;
    const begun = this.since.get(session_id);
    if (begun === undefined) return;
    this.since.delete(session_id);
    // Nothing lasts no time at all.
    for (let from = begun, to; from < Math.max(until, begun + 1000); from = to) {
      to = Math.min(new Date(from).setHours(0, 0, 0, 0) + DAY, Math.max(until, begun + 1000));
      const [started_at, ended_at] = [new Date(from).toISOString(), new Date(to).toISOString()];
      this.films.unshift({ id: this.next("film"), session_id, camera_id, bytes, started_at, ended_at });
    }
  }

  /** All films of a camera show the same. */
  filmOf(cameraId: string): Buffer | undefined {
    const things = thingsOf(this.#device);
    const scene = things.sceneOf(things.cameras.get(cameraId)?.host ?? "");
    return scenes().films.find(({ cover }) => cover.name === scene)?.bytes;
  }

  /** Somebody comes by: the device keeps a picture of it. */
  async notice(cameraId: string): Promise<string> {
    const event_id = this.next("event");
    const path = `/data/user/Cameras/${event_id}.jpg`;
    const things = thingsOf(this.#device);
    const camera = things.cameras.get(cameraId);
    const scene = things.sceneOf(camera?.host ?? "");
    const picture = scenes().pictures.find(({ name }) => name === scene);
    const place = this.#device.files.realPath(path);
    if (!picture || place === undefined) throw new Error("there is no place for the picture");
    await mkdir(dirname(place), { recursive: true });
    await writeFile(place, picture.whole);
    const now = this.#device.world.now();
    const time = (ago: number) => new Date(now - ago).toISOString();
    this.events.unshift({
      event_id,
      camera_id: cameraId,
      summary: inLanguageOf(this.#device, scene === "ducks" ? "Ducks came to the pond" : "Somebody is at the door"),
      occurred_at: time(5000),
      feedback_supported: true,
      evidence_path: path,
      evidence_bytes: picture.whole.length,
      evidence_window: {
        requested_start: time(10_000),
        requested_end: time(0),
        actual_start: time(10_000),
        actual_end: time(0),
      },
    });
    return event_id;
  }
}

export const watchingOf: (device: Device) => Watching = rememberedFor("watching", (device) => new Watching(device), {
  forgets: ["fault"],
});
