import { randomUUID } from "node:crypto";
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

  constructor(state: CloudState, now: () => number) {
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
      return { ...noticeOf(kind, madeAt), read_at: at < 3 ? null : iso(madeAt + HOUR) };
    });
    const feed: NoticeFeed = { owner, items, preferences: [] };
    this.#state.noticeFeeds.push(feed);
    return feed;
  }

  /** The newest stand first. */
  add(owner: string, notice: Notice): string {
    const feed = this.of(owner);
    const whole = { ...noticeOf(String(notice["kind"]), this.#now()), ...notice };
    feed.items.unshift(whole);
    feed.items.length = Math.min(feed.items.length, MOST_KEPT);
    return whole.id;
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

const iso = (seconds: number) => new Date(seconds * 1000).toISOString();
const noticeOf = (kind: string, madeAt: number) => {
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
