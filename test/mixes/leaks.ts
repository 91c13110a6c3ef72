import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { type Random, randomFrom } from "#shared/random.ts";
import { startHome } from "#sim/home.ts";
import { build } from "#tools/build.ts";
import { launchApplication } from "../support/launch-application.ts";
import { removeFolder } from "../support/remove-folder.ts";
import { signIn } from "../support/sign-in.ts";
import type { Mix } from "./run.ts";

const FAILURES = 120;
/** So much of a word in a row is somebody's, wherever it was cut. */
const TELLING = 5;

const LETTERS = "bcdfghjklmnpqrstvwxz";
const word = (random: Random, length = 9) =>
  Array.from({ length }, () => LETTERS[random(LETTERS.length)] ?? "").join("");

/** What stands in people's letters, folders, address books and settings, around a word that exists nowhere else. */
const kinds: readonly ((own: string) => string)[] = [
  (own) => `Dear ${own}, the key is under the mat`,
  (own) => `${own}@example.org`,
  (own) => `/home/${own}/Letters/${own}.pdf`,
  (own) => `C:\\Users\\${own}\\taxes`,
  (own) => `https://${own}.example/reset?token=${own}`,
  (own) => `Bearer ${own}.${own}.${own}`,
  (own) => `sk-live-${own}`,
  (own) => `password="${own}, ${own}"`,
  (own) => `{"note":"${own}"}`,
  (own) => `<b>${own}</b>`,
  (own) => `王${own}`,
  (own) => own,
];

/** Ways in which the browser itself, or code of the application, brings a text into an error. Each runs in the page. */
const failures: Readonly<Record<string, (text: string) => unknown>> = {
  json: (text) => JSON.parse(text),
  "json in the middle": (text) => JSON.parse(`{"a":1,"b":${text}`),
  message: (text) => {
    throw new Error(text);
  },
  name: (text) => {
    throw Object.assign(new RangeError("x"), { name: `${text}Error` });
  },
  cause: (text) => {
    throw new TypeError("failed to fetch", { cause: new Error(text, { cause: { text } }) });
  },
  "rejected text": (text) => void Promise.reject(text),
  "rejected record": (text) => void Promise.reject({ message: text, stack: text, name: text }),
  property: (text) => (null as unknown as Record<string, unknown>)[text],
  call: (text) => ({ [text]: 1 })[text]!.toFixed.call(text),
  address: (text) => new URL(text, "x:"),
  pattern: (text) => new RegExp(`(${text}`),
  selector: (text) => document.querySelector(`${text}[`),
  clone: (text) => structuredClone(Object.defineProperty(() => {}, "name", { value: text })),
  "missing file": (text) => void fetch(`/missing/${encodeURIComponent(text)}`).then((answer) => answer.json()),
  "refused request": (text) => void fetch(`http://127.0.0.1:9/${encodeURIComponent(text)}`),
  "missing module": (text) => void import(/* @vite-ignore */ `/${encodeURIComponent(text)}.js`),
  "named function": (text) => {
    const own = { [text]: () => JSON.parse("{") as unknown };
    own[text]?.();
  },
  "named script": (text) => {
    // oxlint-disable-next-line no-implied-eval -- a script that is called like a letter
    new Function(`throw new Error("x")\n//# sourceURL=${location.origin}/assets/${text.replace(/\s/g, "")}.js`)();
  },
  "open folder": (text) => {
    history.replaceState(null, "", `${location.hash.split("?")[0]}?path=${encodeURIComponent(text)}`);
    throw new TypeError("not a function");
  },
  "stack of somebody": (text) => {
    throw Object.assign(new Error("x"), {
      stack: `Error: x\n    at ${text} (${location.origin}/assets/${text}.js:1:1)`,
    });
  },
  "straight to the host": (text) => {
    const { crashReports, performanceMetrics } = (globalThis as unknown as { desktop: Record<string, Bridge> }).desktop;
    const id = crypto.randomUUID().replaceAll("-", "");
    const errors = [{ type: "Error", message: text, frames: [{ file: text, function: text, line: 1, column: 1 }] }];
    const failure = { operation: text, stage: text, reason: text, details: { note: text, [text]: 1 } };
    crashReports?.["report"]?.({ id, at: Date.now(), errors, failure, components: [], deviceSn: text, text });
    performanceMetrics?.["record"]?.({ operation: "page_ready", durationMs: 1, epoch: 1, attributes: { page: text } });
  },
};
type Bridge = Record<string, (value: unknown) => void>;

const fail = (page: Page, kind: string, text: string) =>
  page.evaluate(`void setTimeout(() => (${String(failures[kind])})(${JSON.stringify(text)}))`);

async function openPrivacy(page: Page): Promise<void> {
  await page.evaluate(() => void (location.hash = "#/workspace/chat?settings=privacy"));
  await page.getByRole("switch", { name: "Send problem reports" }).waitFor();
}

/** How a text looks after it went through one thing or another. */
const disguises = (own: string): string[] => {
  const bytes = Buffer.from(own);
  // Base64 looks different for each of the three places at which the word can begin.
  const base64 = [0, 1, 2].map((before) =>
    Buffer.concat([Buffer.alloc(before), bytes])
      .toString("base64")
      .slice(before ? before + 1 : 0, -4),
  );
  return [...base64, bytes.toString("hex"), Array.from(own).toReversed().join("")];
};

const parts = (own: string) => Array.from({ length: own.length - TELLING + 1 }, (_, at) => own.slice(at, at + TELLING));

/** The real application fails in all ways, with somebody's words in each. None of them may reach the makers. */
export const mix: Mix = {
  times: 3,
  play: async (seed, print = () => {}) => {
    const random = randomFrom(seed);
    await build();
    await using ends = new AsyncDisposableStack();
    const home = await startHome({ pace: 0 });
    ends.defer(home.close);
    const folder = mkdtempSync(join(tmpdir(), "leaks-"));
    ends.defer(() => removeFolder(folder));
    const application = await launchApplication(folder, home.settings);
    ends.defer(async () => {
      await application.end();
    });
    ends.defer(() => application.browser.close());
    const [first] = application.pages();
    if (!first) return "there is no window";
    const page = await signIn(first);
    const { crashReports, figures, tracked } = home.clouds.Global;
    const left = () => [...crashReports, ...figures, ...tracked].map(({ raw }) => raw).join("\n");
    const own: string[] = [];
    const plant = async (count: number) => {
      for (let at = 0; at < count; at++) {
        const kind = Object.keys(failures)[random(Object.keys(failures).length)] ?? "message";
        const mine = word(random);
        const text = kinds[random(kinds.length)]?.(mine) ?? mine;
        own.push(mine);
        print(`${kind}: ${text}`);
        await fail(page, kind, text);
      }
      await pause(1500);
    };

    await plant(10);
    if (left()) return "something left without consent";
    await openPrivacy(page);
    await page.getByRole("switch", { name: "Send problem reports" }).click();
    await page.getByRole("switch", { name: "Send problem reports", checked: true }).waitFor();
    await plant(FAILURES);
    // At last a part of the application itself can't be drawn.
    const last = word(random);
    own.push(last);
    await openPrivacy(page);
    await page.evaluate((text) => {
      Reflect.set(Array.prototype, "toSorted", () => {
        throw new TypeError(`can't sort ${text}`);
      });
    }, last);
    await page.getByRole("button", { name: "Connections", exact: true }).click();
    // Figures leave a few at a time.
    await pause(10_000);
    const told = left();
    print(`${crashReports.length} reports, ${figures.length} figures`);
    if (crashReports.length < 5 || figures.length === 0) return "the makers heard nothing, so nothing was tried";
    const lower = told.toLowerCase();
    const found = own.find(
      (mine) => parts(mine).some((part) => lower.includes(part)) || disguises(mine).some((text) => told.includes(text)),
    );
    if (found)
      return `"${found}" left: ${told.split("\n").find((line) => line.toLowerCase().includes(found.slice(0, 5)))}`;
    const hasPlace = crashReports.some(({ event }) => JSON.stringify(event).includes('"lineno"'));
    return hasPlace ? undefined : "no report names a line";
  },
};
