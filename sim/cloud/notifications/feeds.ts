import { randomUUID } from "node:crypto";
import type { Devices } from "../devices.ts";
import type { CloudState, NoticeFeed } from "../state.ts";
import { samples } from "./samples.ts";

const OLD_ONES = 300;
const MOST_KEPT = 10_000;
const HOUR = 3600;

type Notice = Record<string, unknown>;
type Preference = { category: string; channel: string; kind?: string | undefined; enabled: boolean };

/** What the cloud tells each account of. */
export class NoticeFeeds {
  readonly #state: CloudState;
  readonly #now: () => number;

  readonly #devices: Devices;

  constructor(state: CloudState, now: () => number, devices: Devices) {
    this.#devices = devices;
    this.#state = state;
    this.#now = now;
  }

  /** Whoever looks for the first time has some weeks behind them. */
  of(owner: string): NoticeFeed {
    const known = this.#state.noticeFeeds.find((feed) => feed.owner === owner);
    if (known) return known;
    const kinds = Object.keys(samples);
    const items = Array.from({ length: OLD_ONES }, (_, at): Notice => {
      const kind = kinds[at % kinds.length] ?? "";
      const madeAt = this.#now() - (at + 1) * 5 * HOUR;
      return { ...this.#notice(owner, kind, madeAt), read_at: at < 3 ? null : iso(madeAt + HOUR) };
    });
    const feed: NoticeFeed = { owner, items, preferences: [] };
    this.#state.noticeFeeds.push(feed);
    return feed;
  }

  /** The newest stand first. */
  add(owner: string, notice: Notice): string {
    const feed = this.of(owner);
    const whole = { ...this.#notice(owner, String(notice["kind"]), this.#now()), ...notice };
    feed.items.unshift(whole);
    feed.items.length = Math.min(feed.items.length, MOST_KEPT);
    return whole.id;
  }

  /** What a device tells of says which one it is. */
  #notice(owner: string, kind: string, madeAt: number) {
    const notice = noticeOf(kind, madeAt);
    const sn = this.#state.bindings.find((binding) => binding.owner === owner)?.sn;
    if (sn === undefined || !OF_DEVICES.has(String(notice["category"]))) return notice;
    const known = this.#state.bindings.find((binding) => binding.sn === sn)?.name ?? this.#devices.known(sn)?.name;
    const params = notice["template_params"] as object | undefined;
    const isNamed = params !== undefined && "device_name" in params && known !== undefined;
    return {
      ...notice,
      device_sn: sn,
      ...(isNamed && { template_params: { ...params, device_name: known } }),
    };
  }

  read(owner: string, id?: string): boolean {
    const found = this.of(owner).items.filter((one) => id === undefined || one["id"] === id);
    for (const one of found) one["read_at"] ??= iso(this.#now());
    return found.length > 0;
  }

  delete(owner: string, id: string): boolean {
    const feed = this.of(owner);
    const before = feed.items.length;
    feed.items = feed.items.filter((one) => one["id"] !== id);
    return feed.items.length < before;
  }

  prefer(owner: string, rows: Preference[]): void {
    const feed = this.of(owner);
    const isSame = (one: Notice, row: Preference) =>
      one["category"] === row.category && one["channel"] === row.channel && (one["kind"] ?? "") === (row.kind ?? "");
    for (const row of rows) feed.preferences = [...feed.preferences.filter((one) => !isSame(one, row)), row];
  }
}

const OF_DEVICES = new Set(["meeting", "camera", "device"]);

const iso = (seconds: number) => new Date(seconds * 1000).toISOString();
const noticeOf = (kind: string, madeAt: number): Notice & { id: string; kind: string; read_at: string | null } => {
  const sample = samples[kind] ?? {};
  const payload = sample["payload"] as object | undefined;
  return {
    id: randomUUID(),
    kind,
    push_policy: "default",
    created_at: iso(madeAt),
    read_at: null as string | null,
    ...sample,
    ...(payload && { payload: { ...payload, occurred_at: iso(madeAt - 60) } }),
  };
};
