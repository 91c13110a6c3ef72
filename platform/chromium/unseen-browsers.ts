import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { plainRecord } from "#shared/readers.ts";
import { removeFile } from "../remove-file.ts";
import type { Session } from "../sessions.ts";
import type { Log } from "../shell.ts";
import { jsonStateFile } from "../state-file.ts";
import { Browser } from "./browser.ts";
import { SessionOfBrowser } from "./foreign-session.ts";
import type { BrowserLaunch } from "./launch.ts";

/** Stands beside a profile that has to go. */
const FORGOTTEN = ".forgotten";
// The name becomes a folder.
const keyOf = (name: string) => createHash("sha256").update(name).digest("hex").slice(0, 32);

const NEVER = 2;

/**
 * What a page has the browser load ahead of a click comes by no rule that holds for other requests, also from services of
 * this computer.
 */
function loadNothingAhead(profile: string, log: Log): void {
  const file = jsonStateFile(join(profile, "Default", "Preferences"), plainRecord, log);
  const known = file.read() ?? {};
  const net = plainRecord(known["net"]);
  if (net?.["network_prediction_options"] === NEVER) return;
  file.write({ ...known, net: { ...net, network_prediction_options: NEVER } });
}

/** Browsers without windows, one for each name, each with a profile of its own. */
export class UnseenBrowsers {
  readonly #launch: BrowserLaunch;
  readonly #folder: string;
  readonly #userAgent: () => Promise<string>;
  /** Hears of pages that no page has opened, and nobody here either. */
  readonly #unasked: (address: string) => void;
  readonly #log: Log;
  readonly #running = new Map<string, Promise<{ browser: Browser; session: Session }>>();
  readonly #removals = new Map<string, Promise<void>>();
  #ends = false;

  constructor(
    launch: BrowserLaunch,
    folder: string,
    userAgent: () => Promise<string>,
    unasked: (address: string) => void,
    log: Log,
  ) {
    this.#launch = launch;
    this.#folder = folder;
    this.#userAgent = userAgent;
    this.#unasked = unasked;
    this.#log = log;
    // The application may have ended before they were gone.
    const left = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(FORGOTTEN)) : [];
    for (const name of left) void this.#remove(name.slice(0, -FORGOTTEN.length));
  }

  readonly session = async (name: string): Promise<Session> => {
    if (this.#ends) throw new Error("the application ends");
    const key = keyOf(name);
    await this.#removals.get(key);
    const running = this.#running.get(key) ?? this.#begin(key);
    this.#running.set(key, running);
    return (await running).session;
  };

  readonly forget = async (name: string): Promise<void> => {
    const key = keyOf(name);
    if (!existsSync(join(this.#folder, key))) return;
    try {
      writeFileSync(join(this.#folder, key + FORGOTTEN), "");
    } finally {
      // On a full disk it goes without a mark.
      await this.#remove(key);
    }
  };

  #remove(key: string): Promise<void> {
    const remove = async () => {
      const running = await this.#running.get(key)?.catch(() => undefined);
      await running?.browser.end();
      // Its last processes may still write.
      await rm(join(this.#folder, key), { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
      await removeFile(join(this.#folder, key + FORGOTTEN));
    };
    const removal = remove()
      .catch((error: unknown) => this.#log("warning", "what an unseen browser had kept isn't gone yet", error))
      .finally(() => this.#removals.delete(key));
    this.#removals.set(key, removal);
    return removal;
  }

  /** Lets them write what they still hold. */
  async end(): Promise<void> {
    this.#ends = true;
    const running = await Promise.allSettled(this.#running.values());
    await Promise.all(running.map(async (one) => one.status === "fulfilled" && one.value.browser.end()));
  }

  async #begin(key: string): Promise<{ browser: Browser; session: Session }> {
    try {
      const profile = join(this.#folder, key);
      mkdirSync(profile, { recursive: true });
      loadNothingAhead(profile, this.#log);
      const browser = await Browser.start(
        {
          ...this.#launch,
          profile,
          headless: true,
          debugging: undefined,
          pages: undefined,
          hosts: {},
          isForWeb: true,
          userAgent: (await this.#userAgent()).replace("HeadlessChrome", "Chrome"),
        },
        {
          appeared: (target) => {
            if (target.type !== "page") return void browser.resume(target).catch(() => {});
            if (!session.takes(browser, target)) browser.refuse(target).catch(() => {});
            if (!session.has(target.id) && target.opener === undefined) this.#unasked(target.address);
            return undefined;
          },
          gone: (target) => session.gone(target),
          mayLoad: (address, frame) => session.allows(address, !session.has(frame)),
          // A name can lead elsewhere by now than when somebody has looked it up.
          mayShow: (address, frame, request) =>
            !session.isFromHome(frame, request) || session.allows(address, false, true),
          happened: () => {},
        },
      );
      const session = new SessionOfBrowser(
        undefined,
        (url, size) => browser.send("Target.createTarget", { url, newWindow: true, ...size }),
        () => browser.end(),
        this.#log,
        true,
      );
      void browser.ended.finally(() => {
        this.#running.delete(key);
        session.lost();
      });
      await Promise.all([
        browser.watch(),
        // Nobody is there to be asked.
        browser.send("Browser.grantPermissions", { permissions: [] }),
        browser.send("Browser.setDownloadBehavior", { behavior: "deny" }),
      ]);
      return { browser, session };
    } catch (error) {
      this.#running.delete(key);
      throw error;
    }
  }
}
