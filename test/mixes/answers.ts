import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "#platform/find-browser.ts";
import { type Random, randomFrom } from "#shared/random.ts";
import { isRecord } from "#shared/readers.ts";
import { startHome } from "#sim/home.ts";
import type { Reply } from "#sim/http/serve.ts";
import { findHeadlessShell } from "#tools/browser.ts";
import { build } from "#tools/build.ts";
import { further, type Screen, screens } from "../screens/screens.ts";
import { signIn } from "../support/sign-in.ts";
import type { Mix } from "./run.ts";

/** Each seed opens every sixth screen. */
const PARTS = 6;
/** Of a hundred addresses so many answer otherwise. Those that every page asks do so rarely, or nothing else would be seen. */
const [SHARE, COMMON_SHARE] = [70, 15];
const PATIENCE_MS = 20_000;
/** A page with less on it is blank. */
const LEAST_TEXT = 40;
/** There is no way in without these. */
const INDISPENSABLE = /\/(auth\/exchange|client-auth\/|auth\/refresh|device\/info)/;
/** What code writes where a value is missing. */
const NONSENSE = /\bundefined\b|\bNaN\b|\[object |Invalid Date|\bnull\b/;
/** A lie where nobody can know it. */
const EMPTY = /^(Nothing|No)\b[^.]*\b(yet|here|found)\b.*$/im;

/** Another answer than the one that was expected. */
type Twist = { name: string; apply: (reply: Reply) => Reply | "cut" };

const html = (status: number, words: string): Reply => ({
  status,
  headers: { "content-type": "text/html" },
  bytes: `<html><body>${words}</body></html>`,
});
const wholes: Twist[] = [
  { name: "is a page", apply: () => html(200, "Sign in") },
  { name: "failed", apply: () => html(500, "Internal error") },
  { name: "is empty", apply: () => ({ status: 204 }) },
  { name: "leads elsewhere", apply: () => ({ status: 302, headers: { location: "/sign-in" } }) },
  { name: "is a refusal in another form", apply: () => ({ status: 200, json: { error: { reason: "not_today" } } }) },
  { name: "has no data", apply: (reply) => ({ ...reply, json: { ...(reply.json as object), data: null } }) },
  {
    name: "ends within a letter",
    apply: ({ json, ...reply }) => ({
      ...reply,
      bytes: Buffer.from(`${JSON.stringify(json).slice(0, -2)}ü`).subarray(0, -1),
    }),
  },
  { name: "is lost", apply: () => "cut" },
];

const GONE = Symbol("gone");
const changes: [name: string, change: (value: unknown) => unknown][] = [
  ["is missing", () => GONE],
  ["is null", () => null],
  [
    "is of another kind",
    (value) => {
      if (typeof value === "number") return String(value);
      if (typeof value === "string") return Number.isFinite(Number(value)) ? Number(value) : 7;
      return Array.isArray(value) ? {} : [];
    },
  ],
  [
    "is strange",
    (value) => {
      if (typeof value === "number") return value > 1 ? -value : 1e17;
      if (typeof value === "string") return "something_new";
      return Array.isArray(value) ? [null, ...(value as unknown[]), ...(value as unknown[])] : !value;
    },
  ],
];

type Member = [holder: object, key: string];

/** All members of an answer, by the names that lead there. Rows of a list have one name. */
function membersOf(value: unknown, name = "", found = new Map<string, Member[]>()): Map<string, Member[]> {
  if (typeof value !== "object" || value === null) return found;
  for (const [key, member] of Object.entries(value)) {
    const own = Array.isArray(value) ? `${name}[]` : `${name}.${key}`;
    found.set(own, [...(found.get(own) ?? []), [value, key]]);
    membersOf(member, own, found);
  }
  return found;
}

/** Changes one member of the answer, in all of its rows or in the first one. */
function memberTwist(json: unknown, random: Random): Twist {
  const names = [...membersOf(json).keys()];
  const name = names[random(names.length || 1)] ?? "";
  const [how, change] = changes[random(changes.length)]!;
  const isInAll = random(2) === 0;
  return {
    name: `${name} ${how}${isInAll || !name.includes("[]") ? "" : " in its first row"}`,
    apply(reply) {
      const changed = structuredClone(reply.json);
      const members = membersOf(changed).get(name) ?? [];
      for (const [holder, key] of isInAll ? members : members.slice(0, 1)) {
        const value = change(Reflect.get(holder, key));
        if (value === GONE) Reflect.deleteProperty(holder, key);
        else Reflect.set(holder, key, value);
      }
      return { ...reply, json: changed };
    },
  };
}

/** Ids differ from run to run. */
const plain = (path: string) => path.replace(/(?<=\/)(?=[^/]*\d)[^/]{6,}/g, "…");
const numberOf = (text: string) => Buffer.from(text).reduce((sum, byte) => Math.imul(sum, 31) + byte, 7) >>> 0;

/** What is wrong with a page once it doesn't change any more. */
async function wrongWith(page: Page): Promise<string | undefined> {
  const read = () =>
    page.evaluate(
      (least) => ({
        text: document.body.innerText,
        // On a busy computer a page shows nothing at all for a while.
        waits: document.body.innerText.length < least || document.querySelector('[data-slot="skeleton"]') !== null,
      }),
      LEAST_TEXT,
    );
  let now = await read();
  for (const begun = Date.now(), before = { text: "" }; Date.now() - begun < PATIENCE_MS; now = await read()) {
    if (now.text === before.text && !now.waits) break;
    before.text = now.text;
    await page.waitForTimeout(700);
  }
  const { text, waits } = now;
  if (text.includes("This page stopped working")) return "the page stopped working";
  if (text.length < LEAST_TEXT) return `nothing is there but "${text.trim()}"`;
  const nonsense = NONSENSE.exec(text);
  if (nonsense) return `it says "${text.slice(Math.max(0, nonsense.index - 40), nonsense.index + 30)}"`;
  const empty = EMPTY.exec(text);
  if (empty) return `it says "${empty[0]}"`;
  return waits ? "it waits for ever" : undefined;
}

/** Clouds and devices answer with something missing or otherwise while pages are opened. None may break, wait for ever or lie. */
export const mix: Mix = {
  times: 2 * PARTS,
  play: async (seed, print = () => {}) => {
    await build();
    await using ends = new AsyncDisposableStack();
    const folder = mkdtempSync(join(tmpdir(), "answers-"));
    ends.defer(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }));
    const home = await startHome({ pages: "out/pages", port: 0, pace: 0, keep: folder });
    ends.defer(home.close);
    const [device] = home.devices;
    const browser = await chromium.launch({
      executablePath: findHeadlessShell() ?? findBrowser() ?? "",
      args: ["--no-sandbox"],
    });
    ends.defer(() => browser.close());
    const profile = await browser.newContext({ baseURL: home.ready.url ?? "", reducedMotion: "reduce" });

    const seen = new Set<string>();
    /** What is answered otherwise, by its address. */
    let twists = new Map<string, Twist>();
    let shareOf: (address: string) => number = () => 0;
    let place = "";
    home.world.retold = ({ method, path }, reply) => {
      const address = `${method} ${plain(path)}`;
      if (INDISPENSABLE.test(path) || !isRecord(reply.json) || reply.status >= 300) return reply;
      seen.add(address);
      const random = randomFrom(numberOf(`${seed} ${place} ${address}`));
      if (random(100) >= shareOf(address)) return reply;
      const twist =
        twists.get(address) ?? (random(8) ? memberTwist(reply.json, random) : wholes[random(wholes.length)]!);
      twists.set(address, twist);
      return twist.apply(reply);
    };

    const open = async (screen: Screen): Promise<string | undefined> => {
      const page = await profile.newPage();
      const errors: string[] = [];
      page.on("pageerror", (error) => errors.push(String(error.stack).slice(0, 600)));
      try {
        await page.goto(`/#/workspace/${screen.at ?? ""}`);
        const wrong = await wrongWith(page);
        page.setDefaultTimeout(2500);
        // Where something is missing, not every step can be done.
        if (device) await screen.steps?.({ page, home, device, folder }).catch(() => {});
        return errors[0] ?? (screen.steps ? await wrongWith(page) : wrong);
      } catch (error) {
        return `it can't be opened: ${String(error).split("\n")[0]}`;
      } finally {
        await page.close();
      }
    };

    const welcome = await profile.newPage();
    welcome.setDefaultTimeout(60_000);
    await welcome.goto("/");
    await signIn(welcome);
    await welcome.close();
    seen.clear();
    await open({ name: "", at: "chat" });
    const common = new Set(seen);

    const wrong: string[] = [];
    for (const screen of [...screens, ...further]
      .filter(({ at, who }) => at && !who)
      .filter((_, at) => at % PARTS === seed % PARTS)) {
      place = screen.name;
      twists = new Map();
      shareOf = (address) => (common.has(address) ? COMMON_SHARE : SHARE);
      const found = await open(screen);
      const all = [...twists];
      print(`${place}: ${all.map(([address, { name }]) => `${address} ${name}`).join("; ")}`);
      shareOf = () => 0;
      if (!found || found === (await open(screen))) continue;
      // Which of them was it?
      const alone: string[] = [];
      for (const [address, twist] of all) {
        twists = new Map([[address, twist]]);
        shareOf = (one) => (one === address ? 100 : 0);
        const why = await open(screen);
        if (why) alone.push(`${address} ${twist.name}: ${why}`);
      }
      wrong.push(`${place}: ${alone.join("\n    ") || `${found}, with all of ${all.length}`}`);
      print(`  ${wrong.at(-1)}`);
    }
    return wrong.length ? wrong.join("\n  ") : undefined;
  },
};
