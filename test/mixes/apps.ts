import { randomFrom } from "#shared/random.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { LocalServerError, LocalTransportError } from "#src/services/local-server/errors.ts";
import {
  type AppDevice,
  deleteAppInstance,
  editAppInstance,
  recoverAppInstance,
} from "#src/stores/device-apps/change-app.ts";
import type { Mix } from "./run.ts";

const STEPS = 25;

/** Two clients delete, restore, remove for good and rename apps at once, some with equal names, and answers get lost. */
export const mix: Mix = {
  times: 60,
  play: async (seed, print) => {
    const home = await TestClient.start({ clientAccess: false });
    try {
      return await play(home, seed, print);
    } finally {
      await home.close();
    }
  },
};

type Row = Awaited<ReturnType<AppDevice["listNasApps"]>>[number];
const keyOf = ({ name, created_at }: Pick<Row, "name" | "created_at">) => `${name} ${created_at}`;
const placeOf = ({ state }: Row) => (state === "recycled" ? "bin" : "live");

/** The apps' calls as a page has them, over real sockets. */
function deviceOf(home: TestClient): AppDevice {
  const ask = async (method: string, path: string, body?: unknown): Promise<unknown> => {
    const answer = await home.ask(method, path, body).catch((error: unknown) => {
      throw new LocalTransportError(String(error), "connection_reset", "response_body", 0, true);
    });
    if (answer.status === 200) return answer.data;
    throw new LocalServerError(Number(answer.code), "refused", answer.data, Number(answer.status));
  };
  const change = async (method: string, path: string): Promise<void> => {
    await ask(method, path);
  };
  const list = async () => ((await ask("GET", "/api/v1/apps")) as { apps: Row[] }).apps;
  return {
    listNasApps: list,
    deleteNasApp: (app) => change("DELETE", `/api/v1/apps/${app}`),
    recoverNasApp: (app) => change("POST", `/api/v1/apps/${app}/recover`),
    purgeRecycledNasApp: (app) => change("DELETE", `/api/v1/apps/admin/recycled/${app}`),
    rawFetch: ({ method = "GET", path, body }) => ask(method, path, body),
    updateNasApp: async (app, changes) => (await ask("PATCH", `/api/v1/apps/${app}`, changes)) as Row,
  };
}

async function play(home: TestClient, seed: number, print: ((line: string) => void) | undefined) {
  const random = randomFrom(seed);
  const pick = <T>(from: readonly T[]): T => from[random(from.length)] as T;
  const first = deviceOf(home);
  const before = await first.listNasApps();
  /** Where each app is, and what it is called. */
  const expected = new Map(before.map((app) => [keyOf(app), { place: placeOf(app), title: app.display_name }]));

  for (let step = 0; step < STEPS; step++) {
    const apps = await first.listNasApps();
    const works = [0, 1].map((client) => {
      const app = pick(apps);
      const kind = pick(["recycle", "recycle", "remove", "recover", "recover", "rename"] as const);
      return { client, app, kind, title: `Renamed ${step} ${client}` };
    });
    // The device removes by name: nothing could keep what another client puts into the bin in that very moment.
    if (works[0]!.app.name === works[1]!.app.name && works.some(({ kind }) => kind === "remove")) works.pop();
    if (random(3) === 0) {
      const { app, kind } = works[0]!;
      const requests = {
        recycle: `DELETE /api/v1/apps/${app.name}`,
        remove: `DELETE /api/v1/apps/admin/recycled/${app.name}`,
        recover: `POST /api/v1/apps/${app.name}/recover`,
        rename: `PATCH /api/v1/apps/${app.name}`,
      };
      home.device.fail(requests[kind], pick(["lost-answer", "reset"] as const));
    }
    const told = await Promise.all(
      works.map(async ({ app, kind, title }) => {
        // Each begins anew, as after a restart.
        const now = () => deviceOf(home);
        if (kind === "rename") {
          const refused = () => ({ result: "refused" });
          return (await editAppInstance(now, app, { display_name: title }).catch(refused)).result;
        }
        if (kind === "recover") return (await recoverAppInstance(now, app, 0)).result;
        return (await deleteAppInstance(now, app, kind === "remove", 0)).result;
      }),
    );
    const after = new Map((await first.listNasApps()).map((app) => [keyOf(app), app]));
    for (const [at, { app, kind }] of works.entries())
      print?.(`${step} ${kind.padEnd(8)} ${keyOf(app)} (${placeOf(app)}): ${told[at]}`);

    for (const [key, { place, title }] of expected) {
      const now = after.get(key);
      const touched = works.filter(({ app }) => keyOf(app) === key);
      // Of several in the bin with one name the device brings back the one that it likes. That is told as unclear.
      const isNamesake = works.some(
        ({ app, kind }, at) => kind === "recover" && app.name === now?.name && told[at] === "unknown",
      );
      const isSamePlace = now && (placeOf(now) === place || (place === "bin" && isNamesake));
      if (!touched.length && (!isSamePlace || now?.display_name !== title))
        return `step ${step}: ${key} was changed, and nobody had asked for it`;
      const alone = touched.length === 1 ? touched[0] : undefined;
      const result = alone && told[works.indexOf(alone)];
      const isTrue =
        (result === "deleted" && (alone?.kind === "remove" ? !now : now?.state === "recycled")) ||
        (result === "recovered" && now !== undefined && placeOf(now) === "live") ||
        (result === "saved" && now?.display_name === alone?.title);
      const isSuccess = result === "deleted" || result === "recovered" || result === "saved";
      // Another client has brought this one back in the same moment, without meaning it.
      const isUndone = works.length > 1 && isNamesake;
      if (isSuccess && !isTrue && !isUndone)
        return `step ${step}: ${alone?.kind} of ${key} was told as ${result}, and isn't so`;
      if (now) expected.set(key, { place: placeOf(now), title: now.display_name });
      else expected.delete(key);
    }
    if (after.size !== expected.size) return `step ${step}: there is an app that nobody knows`;
  }
  return undefined;
}
