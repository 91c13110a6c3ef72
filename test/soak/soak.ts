import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { startHome } from "#sim/home.ts";
import { launchApplication } from "../support/launch-application.ts";
import { removeFolder } from "../support/remove-folder.ts";
import { ask, signIn } from "../support/sign-in.ts";
import { rememberHeld } from "./left-over.ts";
import { checkMessages, open } from "./messages.ts";
import { HOST_OPTIONS, openReadings } from "./readings.ts";
import { check, checkNone, isAllRight, say } from "./report.ts";
import { type Scene, troubles } from "./trouble.ts";
import { conversations, planUse, QUIET, scenarioOf, TROUBLES, type Turn } from "./use.ts";

/*
 * An hour of use in some minutes: the real application beside a simulated home, with everything that goes wrong in a
 * day. Tells what was lost, doubled, slow or left over. `npm run soak -- --turns 30` is over in a minute.
 */
const given = parseArgs({
  allowPositionals: true,
  options: {
    turns: { type: "string", default: "200" },
    seed: { type: "string", default: "1" },
    /** For how many seconds the processor is watched while nobody does anything. */
    idle: { type: "string", default: "30" },
  },
}).values;
const [turns, seed, idleSeconds] = [Number(given.turns), Number(given.seed), Number(given.idle)];

const MOST_IDLE_PERCENT = 1;
/** A turn has some words and at most one interruption. */
const LONGEST_TURN_SECONDS = 15;
const PATIENCE_MS = 60_000;

async function play(scene: Scene, turn: Turn): Promise<void> {
  const { page, home } = scene;
  const { holds } = home.world;
  const name = `turn ${turn.at}`;
  await open(page, turn.conversation);
  await ask(page, turn.question);
  const late = AbortSignal.timeout(PATIENCE_MS);
  const lost = new Promise<never>((_resolve, reject) => {
    late.addEventListener("abort", () => reject(new Error("the question didn't reach the device")));
  });
  await Promise.race([holds.held(name), lost]);
  await troubles[turn.trouble](scene, () => void holds.release(name));
  if (turn.trouble === "switch") await open(page, turn.conversation);
  await page.getByText(turn.end).waitFor();
}

/** Plays the turns, and tells which were slow. The first that fails ends the soak, with a picture. */
async function playAll(scene: Scene, plan: Turn[]): Promise<string[]> {
  const slow: string[] = [];
  for (const turn of plan) {
    const what = `turn ${turn.at} in ${turn.conversation} with ${turn.trouble}`;
    const begun = performance.now();
    await play(scene, turn).catch(async (error: unknown) => {
      const picture = join(tmpdir(), `soak-${seed}-${turn.at}.png`);
      await scene.page.screenshot({ path: picture }).catch(() => {});
      throw new Error(`${what} failed; see ${picture}`, { cause: error });
    });
    const seconds = (performance.now() - begun) / 1000;
    if (seconds > LONGEST_TURN_SECONDS) slow.push(`${what}: ${seconds.toFixed(0)} s`);
    if (turn.at % 20 === 19) say(`${turn.at + 1} turns`);
  }
  return slow;
}

async function soak(): Promise<void> {
  await using ends = new AsyncDisposableStack();
  const plan = planUse(Math.max(turns, 2 * TROUBLES.length), seed);
  const home = await startHome({ pace: 0, scenario: scenarioOf(plan) });
  ends.defer(home.close);
  const folder = mkdtempSync(join(tmpdir(), "soak-"));
  ends.defer(() => removeFolder(folder));
  const application = await launchApplication(folder, home.settings, { nodeOptions: HOST_OPTIONS });
  ends.defer(async () => {
    await application.end();
  });
  ends.defer(() => application.browser.close());
  const first = application.pages().find((one) => one.url().includes("/index.html"));
  if (!first) throw new Error("the main window shows no page");
  first.context().setDefaultTimeout(PATIENCE_MS);
  const page = await signIn(first);
  const readings = await openReadings(application.browser, page, application.log());
  ends.defer(readings.close);
  await page.reload();

  // Once everything has happened, all code is loaded, and what comes after should leave nothing behind.
  const scene: Scene = { page, home, pid: application.pid, openOther: () => open(page, QUIET) };
  const slow = await playAll(scene, plan.slice(0, TROUBLES.length));
  for (const title of [...conversations, QUIET]) await open(page, title);
  const lookAtPage = await rememberHeld("page", readings.page);
  const lookAtHost = await rememberHeld("host", readings.host);
  slow.push(...(await playAll(scene, plan.slice(TROUBLES.length))));
  checkNone(slow, `no turn that took longer than ${LONGEST_TURN_SECONDS} s`);

  await open(page, QUIET);
  await lookAtPage();
  const idle = await readings.idle(idleSeconds);
  const shares = `host ${idle.host.toFixed(2)} %, pages ${idle.pages.toFixed(2)} %`;
  check(idle.host + idle.pages < MOST_IDLE_PERCENT, `processor while nobody does anything: ${shares}`);

  await checkMessages(page, plan, "as they came");
  // After a network change some of the page's sockets still lead through the host; a new page has the best way.
  await page.reload();
  await open(page, QUIET);
  await lookAtHost();
  await checkMessages(page, plan, "as they are stored");
  const unknown = home.world.journal.unknown.map(({ method, path, frame }) => `${method} ${path} ${frame?.type ?? ""}`);
  checkNone(unknown, "nothing asked that the home doesn't know");
  const { crashReports, figures, tracked } = home.clouds.Global;
  const told = [...crashReports, ...figures, ...tracked].map(({ raw }) => raw.slice(0, 200));
  checkNone(told, "nothing told to the makers, as nobody has agreed");
}

await soak();
process.exit(isAllRight() ? 0 : 1);
