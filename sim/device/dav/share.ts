import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { count, dictionary, filledText, flag, list, record, text, type ReadBy } from "#shared/readers.ts";
import { type Device, keptFor } from "../device.ts";
import { SHARE } from "../files/device-files.ts";
import { hiddenJson } from "../files/hidden-json.ts";

const credential = record({
  id: count,
  label: text(200),
  purpose: text(64),
  /** The password itself is nowhere. */
  hash: filledText(64),
  /** Seconds since 1970; 0 when it never was. */
  last_used_at: count,
});
const state = record({
  enabled: flag,
  /** Somebody has switched it off. Programs may not switch it on by themselves then. */
  isRefused: flag,
  credentials: list(credential),
  /** What clients want to find again with a file, by path, as long as the file is the same. */
  notes: dictionary(record({ tag: filledText(200), headers: dictionary(text(1024)) }), 100_000),
});
type State = ReadBy<typeof state>;

const hashOf = (password: string) => createHash("sha256").update(password).digest("hex");

/** The device's files as a network folder, and who may use it. It outlives a restart, beside the files. */
export class Share {
  readonly #now: () => number;
  readonly state: State;
  readonly save: () => void;

  constructor({ files, world }: Device) {
    this.#now = () => Math.floor(world.now() / 1000);
    const first = () => ({ enabled: true, isRefused: false, credentials: [], notes: {} });
    const kept = hiddenJson(files, SHARE, state, first);
    this.state = kept.value;
    this.save = kept.save;
  }

  switch(enabled: boolean, onlyIfNotRefused: boolean): void {
    if (enabled && onlyIfNotRefused && this.state.isRefused) return;
    Object.assign(this.state, { enabled, isRefused: !enabled });
    this.save();
  }

  addCredential(label: string, purpose: string, wanted: string): { id: number; password: string } {
    const password = wanted || randomBytes(15).toString("base64url");
    const id = Math.max(0, ...this.state.credentials.map((known) => known.id)) + 1;
    this.state.credentials.push({ id, label, purpose, hash: hashOf(password), last_used_at: 0 });
    this.save();
    return { id, password };
  }

  revoke(id: number): boolean {
    const at = this.state.credentials.findIndex((known) => known.id === id);
    if (at >= 0) this.state.credentials.splice(at, 1);
    this.save();
    return at >= 0;
  }

  opensWith(password: string): boolean {
    const hash = Buffer.from(hashOf(password));
    const known = this.state.credentials.find((one) => timingSafeEqual(Buffer.from(one.hash), hash));
    if (known) known.last_used_at = this.#now();
    return known !== undefined;
  }
}

export const shareOf = keptFor((device) => new Share(device));
