import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "#platform/find-browser.ts";
import { randomFrom } from "#shared/random.ts";
import { isRecord } from "#shared/readers.ts";
import { startHome } from "#sim/home.ts";
import { findHeadlessShell } from "#tools/browser.ts";
import { build } from "#tools/build.ts";
import { further, type Screen, screens } from "../screens/screens.ts";
import { refusalBy, type Twist, twistBy } from "../support/other-answers.ts";
import { removeFolder } from "../support/remove-folder.ts";
import { composerOf, signIn } from "../support/sign-in.ts";
import type { Mix } from "./run.ts";

/** Each seed opens every sixth screen. */
const PARTS = 6;
/** Of a hundred addresses so many answer otherwise. Those that every page asks do so rarely, or nothing else would be seen. */
const [SHARE, COMMON_SHARE] = [70, 15];
/** A page looks for its device so long before it says that there is none. */
const PATIENCE_MS = 40_000;
/** Where something is missing, not every step can be done. */
const STEP_MS = 2500;
/** A page with less on it is blank. */
const LEAST_TEXT = 40;
/** There is no way in without these. */
const INDISPENSABLE = /\/(auth\/exchange|client-auth\/|auth\/refresh|device\/info|qcap\/)/;
/** What code writes where a value is missing. */
const NONSENSE = /\bundefined\b|\bNaN\b|\[object |Invalid Date|\bnull\b/;
const EMPTY = /^(Nothing|No)\b[^.]*\b(yet|here|found)\b.*$/im;

/** Something that a user writes: whatever is answered when it is sent, it is found again. */
type Writing = {
  name: string;
  at: string;
  write: (page: Page, words: string) => Promise<unknown>;
  send: (page: Page) => Promise<unknown>;
  /** Leads to where it stands afterwards. */
  seek?: (page: Page) => Promise<unknown>;
};
const albums = (page: Page) => page.getByRole("tab", { name: "Albums" }).click();
const press = (page: Page, name: string | RegExp) => page.getByRole("button", { name }).first().click();
const enter = (page: Page) => page.keyboard.press("Enter");
const writings: Writing[] = [
  { name: "a message", at: "chat", write: (page, words) => composerOf(page).fill(words), send: enter },
  { name: "a draft", at: "chat", write: (page, words) => composerOf(page).fill(words), send: (page) => page.reload() },
  {
    name: "a task",
    at: "schedules",
    async write(page, words) {
      await press(page, "New task");
      await page.getByText("Fill in a form").click();
      const form = page.getByRole("dialog", { name: "New task" });
      await form.getByRole("textbox").first().fill(words);
      await form.getByLabel("What should be done?").fill(words);
    },
    send: (page) => press(page, "Create task"),
  },
  {
    name: "an album",
    at: "photos",
    async write(page, words) {
      await albums(page);
      await press(page, "New album");
      await page.getByRole("textbox", { name: "Name" }).fill(words);
    },
    send: enter,
    seek: albums,
  },
];

/** Ids differ from run to run. */
const plain = (path: string) => path.replace(/(?<=\/)(?=[^/]*\d)[^/]{6,}/g, "…");
const numberOf = (text: string) => Buffer.from(text).reduce((sum, byte) => Math.imul(sum, 31) + byte, 7) >>> 0;

type Look = { text: string; fields: string; waits: boolean };
const look = (page: Page): Promise<Look> =>
  page.evaluate(
    (least) => ({
      text: document.body.innerText,
      fields: [...document.querySelectorAll<HTMLInputElement>("input, textarea")].map(({ value }) => value).join("\n"),
      // On a busy computer a page shows nothing at all for a while. What stands behind a device's outage isn't waited for.
      waits:
        document.body.innerText.length < least ||
        document.querySelector('[data-slot="skeleton"]:not([inert] *)') !== null,
    }),
    LEAST_TEXT,
  );

/** The page once it doesn't change any more. */
async function settled(page: Page): Promise<Look> {
  let before: Look | undefined;
  for (const begun = Date.now(); Date.now() - begun < PATIENCE_MS; await page.waitForTimeout(700)) {
    const now = await look(page);
    if (now.text === before?.text && !now.waits) return now;
    before = now;
  }
  return look(page);
}

function wrongWith({ text, waits }: Look, mayKnow: boolean): string | undefined {
  if (text.includes("This page stopped working")) return "the page stopped working";
  if (text.length < LEAST_TEXT) return `nothing is there but "${text.trim()}"`;
  const nonsense = NONSENSE.exec(text);
  if (nonsense) return `it says "${text.slice(Math.max(0, nonsense.index - 40), nonsense.index + 30)}"`;
  const empty = mayKnow ? undefined : EMPTY.exec(text);
  if (empty) return `it says "${empty[0]}"`;
  return waits ? "it waits for ever" : undefined;
}

/**
 * Clouds and devices answer with something missing or otherwise, or refuse, while pages are opened and something is
 * written. No page may break, wait for ever or lie, and nothing is lost.
 */
export const mix: Mix = {
  times: 2 * PARTS,
  play: async (seed, print = () => {}) => {
    await build();
    await using ends = new AsyncDisposableStack();
    const folder = mkdtempSync(join(tmpdir(), "answers-"));
    ends.defer(() => removeFolder(folder));
    const home = await startHome({ pages: "out/pages", port: 0, pace: 0, keep: folder });
    ends.defer(home.close);
    const device = home.devices[0]!;
    const browser = await chromium.launch({
      executablePath: findHeadlessShell() ?? findBrowser() ?? "",
      args: ["--no-sandbox"],
    });
    ends.defer(() => browser.close());
    const profile = await browser.newContext({ baseURL: home.ready.url ?? "", reducedMotion: "reduce" });

    const seen = new Set<string>();
    /** What is answered otherwise, by its address. */
    let twists = new Map<string, Twist | undefined>();
    let shareOf: (address: string) => number = () => 0;
    let place = "";
    const isMeant = (path: string) => !INDISPENSABLE.test(path);
    home.world.retold = ({ method, path }, reply) => {
      const { json, status } = reply;
      if (!isMeant(path) || !isRecord(json) || status >= 300) return reply;
      const address = `${method} ${plain(path)}`;
      seen.add(address);
      const random = randomFrom(numberOf(`${seed} ${place} ${address}`));
      if (!twists.has(address)) twists.set(address, random(100) < shareOf(address) ? twistBy(json, random) : undefined);
      return twists.get(address)?.apply(reply) ?? reply;
    };
    const answer = (otherwise: [address: string, twist: Twist | undefined][] = []) => {
      twists = new Map(otherwise);
      shareOf = () => 0;
      delete home.world.refuses;
    };
    const answerAtRandom = () => {
      twists = new Map();
      shareOf = (address) => (common.has(address) ? COMMON_SHARE : SHARE);
    };
    const otherwise = () => [...twists].filter((entry): entry is [string, Twist] => entry[1] !== undefined);

    const open = async (at: string) => {
      const page = await profile.newPage();
      page.setDefaultTimeout(STEP_MS);
      const errors: string[] = [];
      page.on("pageerror", (error) => errors.push(String(error.stack).slice(0, 600)));
      await page.goto(`/#/workspace/${at}`, { timeout: PATIENCE_MS });
      return { page, errors, look: await settled(page) };
    };

    const show = async ({ at = "", steps, after }: Screen): Promise<string | undefined> => {
      const { page, errors, look: first } = await open(at);
      const scene = { page, home, device, folder };
      try {
        await steps?.(scene).catch(() => {});
        const last = steps ? await settled(page) : first;
        return errors[0] ?? wrongWith(last, !otherwise().some(([, { tellsNothing }]) => tellsNothing));
      } finally {
        await after?.(scene).catch(() => {});
        await page.close();
      }
    };

    const put = async (
      { at, write, send, seek }: Writing,
      words: string,
      trouble: () => void,
    ): Promise<string | undefined> => {
      const { page, errors } = await open(at);
      let there = at;
      try {
        page.setDefaultTimeout(60_000);
        await write(page, words);
        page.setDefaultTimeout(STEP_MS);
        trouble();
        await send(page);
        const { fields, text } = await settled(page);
        answer();
        there = page.url().split("#/workspace/")[1] ?? at;
        if (errors[0] || text.length < LEAST_TEXT) return errors[0] ?? "the page is blank";
        if (fields.includes(words)) return undefined;
      } finally {
        await page.close();
      }
      const again = await open(there);
      try {
        await seek?.(again.page);
        const { text, fields } = seek ? await settled(again.page) : again.look;
        const isThere = `${text}\n${fields}`.includes(words);
        return isThere ? undefined : "it is lost";
      } finally {
        await again.page.close();
      }
    };

    const welcome = await profile.newPage();
    welcome.setDefaultTimeout(60_000);
    await welcome.goto("/");
    await signIn(welcome);
    await welcome.close();
    const common = new Set<string>();
    seen.clear();
    await show({ name: "", at: "chat" });
    for (const address of seen) common.add(address);

    const wrong: string[] = [];
    const tell = (what: string) => {
      wrong.push(what);
      print(`  ${what}`);
    };
    for (const screen of [...screens, ...further]
      .filter(({ at, who }) => at && !who)
      .filter((_, at) => at % PARTS === seed % PARTS)) {
      place = screen.name;
      answerAtRandom();
      const found = await show(screen);
      const all = otherwise();
      print(`${place}: ${all.map(([address, { name }]) => `${address} ${name}`).join("; ")}`);
      answer();
      if (!found || found === (await show(screen))) continue;
      // Which of them was it?
      const alone: string[] = [];
      for (const [address, twist] of all) {
        answer([[address, twist]]);
        const why = await show(screen);
        if (why) alone.push(`${address} ${twist.name}: ${why}`);
      }
      // Each of them alone allows it.
      if (!alone.length && EMPTY.test(found.slice(found.indexOf('"') + 1))) continue;
      tell(`${place}: ${alone.join("\n    ") || `${found}, with all of ${all.length}`}`);
    }
    for (const writing of writings) {
      place = writing.name;
      const [name, refusal] = refusalBy(randomFrom(numberOf(`${seed} ${place}`)));
      const refuse = () => {
        home.world.refuses = ({ method, path }) => (method !== "GET" && isMeant(path) ? refusal : undefined);
      };
      const troubles = { [`each change ${name}`]: refuse, "answers are otherwise": answerAtRandom };
      for (const [at, [what, trouble]] of Object.entries(troubles).entries()) {
        print(`${place}, while ${what}`);
        const found = await put(writing, `Elderberries ${seed}${"ab"[at]}`, trouble);
        if (found) tell(`${place}, while ${what}: ${found}`);
      }
    }
    return wrong.length ? wrong.join("\n  ") : undefined;
  },
};
