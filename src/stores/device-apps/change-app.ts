import { revokeAppGrants } from "#src/services/apps/platform-actions.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { NativeAppChanges } from "#src/services/local-server/domains/installed-apps.ts";
import { settled } from "#src/services/local-server/settled.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import {
  findAppInstance,
  findLiveApp,
  isNasAppErrorCode,
  isUsableCreatedAt,
  type MutationOutcome,
  nasAppLimitFromError,
  resolveMutationOutcome,
} from "./app-instances.ts";

export type AppDevice = Pick<
  LocalServerClient,
  "listNasApps" | "deleteNasApp" | "recoverNasApp" | "purgeRecycledNasApp" | "updateNasApp" | "rawFetch"
>;
/** The device as it can be reached at each step; undefined once the page works with another one. */
export type DeviceNow<Device extends AppDevice = AppDevice> = () => Device | undefined;
type Instance = Pick<DeviceApp, "name" | "created_at">;

const NO_SUCH_APP = 20_007;
const NAME_TAKEN = 20_008;

/** Thrown when the page has gone to another device meanwhile: nothing more is done, and nobody is told. */
class Left extends Error {}
function still(now: DeviceNow): AppDevice {
  const client = now();
  if (!client) throw new Left();
  return client;
}
async function within<T>(now: DeviceNow, work: (client: AppDevice) => Promise<T>): Promise<T> {
  const done = await work(still(now)).catch((error: unknown) => {
    still(now);
    throw error;
  });
  still(now);
  return done;
}
const unlessLeft = <T>(run: Promise<T>): Promise<T | { result: "left" }> =>
  run.catch((error: unknown) => {
    if (error instanceof Left) return { result: "left" };
    throw error;
  });

export type DeleteResult = { result: "deleted" | "unknown" | "left" } | { result: "failed"; error: unknown };

/**
 * Moves an app to the recycle bin, or removes it for good. The device knows apps by their names alone, so each step
 * makes sure that the name still means this one.
 */
export const deleteAppInstance = (
  now: DeviceNow,
  app: Instance,
  permanently: boolean,
  secondLookMs?: number,
): Promise<DeleteResult> => unlessLeft(deleteInstance(now, app, permanently, secondLookMs));

async function deleteInstance(
  now: DeviceNow,
  app: Instance,
  permanently: boolean,
  secondLookMs?: number,
): Promise<DeleteResult> {
  if (!isUsableCreatedAt(app.created_at)) return { result: "unknown" };
  const read = () => within(now, async (client) => client.listNasApps());
  try {
    const found = findAppInstance(await read(), app);
    if (!found || (found.state === "recycled" && !permanently)) return { result: "unknown" };
    if (found.state !== "recycled") {
      await within(now, (client) => revokeAppGrants(client, app.name));
      await within(now, async (client) => client.deleteNasApp(app.name));
    }
    if (!permanently) return { result: "deleted" };
    const apps = await read();
    const inBin = findAppInstance(apps, app);
    const sameName = apps.filter(({ name, state }) => name === app.name && state === "recycled");
    if (!inBin) return { result: "deleted" };
    if (inBin.state !== "recycled" || sameName.length !== 1) return { result: "unknown" };
    await within(now, async (client) => client.purgeRecycledNasApp(app.name));
    return { result: "deleted" };
  } catch (error) {
    if (error instanceof Left) throw error;
    if (!permanently && isNasAppErrorCode(error, NO_SUCH_APP)) return { result: "deleted" };
    const isGone = async () => {
      const left = findAppInstance(await read(), app);
      return !left || (!permanently && left.state === "recycled");
    };
    const outcome = await resolveMutationOutcome(error, isGone, secondLookMs);
    still(now);
    return deleteResults[outcome](error);
  }
}
const deleteResults: Record<MutationOutcome, (error: unknown) => DeleteResult> = {
  done: () => ({ result: "deleted" }),
  unknown: () => ({ result: "unknown" }),
  failed: (error) => ({ result: "failed", error }),
};

export type RecoverResult =
  | { result: "recovered" | "unknown" | "conflict" | "left" }
  | { result: "full"; max: number | undefined }
  | { result: "failed"; error: unknown };

/** Takes an app out of the recycle bin. Of several with one name the device may bring back another one. */
export const recoverAppInstance = (now: DeviceNow, app: Instance, secondLookMs?: number): Promise<RecoverResult> =>
  unlessLeft(recoverInstance(now, app, secondLookMs));

async function recoverInstance(now: DeviceNow, app: Instance, secondLookMs?: number): Promise<RecoverResult> {
  if (!isUsableCreatedAt(app.created_at)) return { result: "unknown" };
  const isBack = async () => {
    const apps = await within(now, async (client) => client.listNasApps());
    const found = findAppInstance(apps, app);
    if (!found || found.state === "unknown") throw new Error("instance gone or state unknown: cannot confirm recovery");
    const isBack = found.state !== "recycled";
    // Of several with one name another one may have come back.
    if (!isBack && findLiveApp(apps, app.name)) throw new Error("another app of this name is there now");
    return isBack;
  };
  try {
    const found = findAppInstance(await within(now, async (client) => client.listNasApps()), app);
    if (found?.state !== "recycled") return { result: "unknown" };
    await within(now, async (client) => client.recoverNasApp(app.name));
  } catch (error) {
    if (error instanceof Left) throw error;
    if (isNasAppErrorCode(error, NAME_TAKEN)) return { result: "conflict" };
    const limit = nasAppLimitFromError(error);
    if (limit) return { result: "full", max: limit.max };
    const outcome = await resolveMutationOutcome(error, isBack, secondLookMs);
    still(now);
    if (outcome === "failed") return { result: "failed", error };
    return { result: outcome === "done" ? "recovered" : "unknown" };
  }
  return { result: (await isBack().catch(ifNotLeft)) ? "recovered" : "unknown" };
}

const ifNotLeft = (error: unknown): false => {
  if (error instanceof Left) throw error;
  return false;
};

export type EditResult = { result: "saved"; app: DeviceApp } | { result: "unknown" | "left" };

/** Changes the words or the picture of an app. What the device refuses is thrown. */
export const editAppInstance = (now: DeviceNow, app: Instance, changes: NativeAppChanges): Promise<EditResult> =>
  unlessLeft(
    (async (): Promise<EditResult> => {
      const found = findAppInstance(await within(now, async (client) => client.listNasApps()), app);
      if (!found || found.state === "recycled") return { result: "unknown" };
      const saved = await settled(
        () => within(now, async (client) => client.updateNasApp(app.name, changes)),
        async () => {
          const stored = findAppInstance(await within(now, async (client) => client.listNasApps()), app);
          const isSaved = Object.entries(changes).every(([key, value]) => stored?.[key as "name"] === value);
          return isSaved ? stored : undefined;
        },
      );
      return { result: "saved", app: saved };
    })(),
  );
