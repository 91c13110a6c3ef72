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

/** What the cameras of a device are watched for, what they noticed, and which of them record. */
export class Watching {
  readonly policies = new Map<string, Policy>();
  readonly events: (Stored & { event_id: string; camera_id: string })[] = [];
  readonly recordings = new Map<string, Recording>();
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
