import type { JournalEntry } from "#sim/journal.ts";
import type { World } from "#sim/world.ts";

type Scene = {
  /** Of the home, the cloud or the device that the flow talks to. */
  world: World;
  /** What the user does. It may fail, if it tells so. */
  play: () => Promise<unknown>;
  /** Says what is wrong afterwards; it gets what `play` failed with. */
  wrong: (failure: unknown) => Promise<string | undefined> | string | undefined;
  /** Ends the application by force and starts it again. With it, that is played at each request, too. */
  kill?: () => Promise<unknown>;
};

const CUTS = { "lost before it ran": "reset", "its answer lost": "lost-answer", "given up on": "gave-up" } as const;

/** Names that were made while it ran stand for any. */
const kindOf = ({ method, path }: JournalEntry): string =>
  `${method} ${path.replaceAll(/(?<=\/)(?:\d+|(?=[^/]*\d)[^/]{12,})(?=\/|$)/g, ":any")}`;

/**
 * Plays a flow once as it is, then once more for each kind of request that it made and each way to lose it, always from the
 * beginning. Answers for which one the outcome was wrong; an empty list says that nothing can be lost. Flows that mostly
 * wait are played on several `stages` at once, if `begin` has a world of its own for each.
 */
export async function eachCut(begin: (stage: number) => Promise<Scene>, stages = 1): Promise<string[]> {
  const whole = await begin(0);
  const known = whole.world.journal.entries.length;
  const failure = await failureOf(whole.play());
  const wrong = await whole.wrong(failure);
  if (failure !== undefined || wrong) throw new Error(`it goes wrong with nothing lost: ${wrong ?? String(failure)}`);
  const asked = whole.world.journal.entries.slice(known).filter(({ method }) => method !== "FRAME");

  const plays = [...new Set(asked.map(kindOf))].flatMap((kind) =>
    Object.entries(CUTS).flatMap(([name, cut]) =>
      (whole.kill ? [false, true] : [false]).map((isKilled) => ({ kind, name, cut, isKilled })),
    ),
  );
  const found: string[] = [];
  const playOn = async (stage: number) => {
    for (let next = plays.shift(); next; next = plays.shift()) {
      const { kind, name, cut, isKilled } = next;
      const outcome = await playWith(await begin(stage), kind, cut, isKilled);
      if (outcome) found.push(`${kind}, ${name}${isKilled ? " and the application killed" : ""}: ${outcome}`);
    }
  };
  await Promise.all(Array.from({ length: stages }, (_, stage) => playOn(stage)));
  return found;
}

async function playWith(scene: Scene, kind: string, cut: (typeof CUTS)[keyof typeof CUTS], isKilled: boolean) {
  scene.world.cuts.next(kind, cut);
  const reached = scene.world.journal.next((entry) => kindOf(entry) === kind);
  const played = failureOf(scene.play());
  const killed = isKilled ? reached.then(() => scene.kill?.()).then(() => "killed") : undefined;
  return scene.wrong(await (killed ? Promise.race([played, killed]) : played));
}

const failureOf = (work: Promise<unknown>): Promise<unknown> =>
  work.then(
    () => undefined,
    (error: unknown) => error ?? "failed",
  );
