import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";

type Row = { role?: string; content?: string };
type Session = { view: { id: string; title?: string }; turns: Row[][] };
type Device = {
  agents: { name: string }[];
  sessions: Session[];
  meetings: { changed: { id: string }[]; deleted: string[] };
  schedules?: { jobs: { id: string; name: string }[]; runs: { job_name: string; status: string }[] };
};
type Albums = { albums: { title: string; members: Record<string, number> }[] };
type Cloud = {
  paymentOrders: { id: string; state: string; charges: unknown[] }[];
  sessions: { details: { device_name?: string } }[];
};

/** What device and cloud have written down, whatever any client believes. */
export function heldIn(folder: string) {
  const read = (file: string): unknown => {
    try {
      return JSON.parse(readFileSync(file, "utf8"));
    } catch {
      // Nothing was written yet, or it is being written right now.
      return undefined;
    }
  };
  return {
    device: read(join(folder, "device-1.json")) as Device | undefined,
    cloud: read(join(folder, "cloud-Global.json")) as Cloud | undefined,
    albums:
      (read(join(folder, globSync("files/*1/.albums*", { cwd: folder })[0] ?? "none")) as Albums | undefined)?.albums ??
      [],
    /** What the device has of the journals. */
    notes: globSync("**/daily-trace/*/*/*/*.md", { cwd: folder }).map((path) =>
      readFileSync(join(folder, path), "utf8"),
    ),
    file: (path: string): string | undefined => {
      const [found] = globSync(`files/*1/${path}`, { cwd: folder });
      return found && readFileSync(join(folder, found), "utf8");
    },
  };
}
export type Held = ReturnType<typeof heldIn>;
