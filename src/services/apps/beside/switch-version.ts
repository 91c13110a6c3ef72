import { failureReason, LocalServerError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import type { AppVersionRestore } from "#src/services/local-server/domains/app-records.ts";
import { pause } from "#src/utils/pause.ts";
import {
  type AppVersion,
  fetchAppRestore,
  fetchAppVersions,
  isUnsupportedVersionEndpoint,
  restoreNasAppVersion,
  rollbackNasApp,
} from "./versions.ts";

const UNFINISHED = 99_001;
const OUTCOME_UNKNOWN = 99_002;
const REFUSED = 10_014;
const NOT_FOUND = 20_007;
const BUSY = 500;

const codeOf = (error: unknown) => (error instanceof LocalServerError ? error.code : undefined);

export type SwitchOutcome =
  | { kind: "done" | "already" | "dataKept" | "unfinished" | "unknown" | "pruned" | "stale" | "unsupported" }
  /** The device runs another version than the wished one. */
  | { kind: "other"; running: AppVersion }
  | { kind: "failed"; reason: string };

/**
 * Lets an app run in an earlier version. An answer may get lost while the device switches: then the same is asked once
 * more, which the revision makes harmless, and what is told is what the device then runs.
 */
export async function switchAppVersion(
  client: LocalServerClient,
  app: string,
  target: Pick<AppVersion, "version_id">,
  revision: number,
): Promise<SwitchOutcome> {
  const attempt = () => rollbackNasApp(client, app, target.version_id, revision);
  const isTarget = ({ version_id }: AppVersion) => version_id === target.version_id;
  const look = async () => (await fetchAppVersions(client, app).catch(() => undefined))?.items;
  try {
    const { already_done, migrations_differed } = await attempt();
    return { kind: already_done ? "already" : migrations_differed ? "dataKept" : "done" };
  } catch (error) {
    if (isUnsupportedVersionEndpoint(error)) return { kind: "unsupported" };
    const code = codeOf(error);
    if (code === REFUSED) {
      const now = (await look())?.find(isTarget);
      return { kind: now && !now.rollbackable && now.rollback_blocked === "binary_pruned" ? "pruned" : "stale" };
    }
    if (code === OUTCOME_UNKNOWN) return { kind: (await look())?.find(isTarget)?.current ? "done" : "unknown" };
    if (code !== UNFINISHED && !isUnclear(error)) return { kind: "failed", reason: failureReason(error) };
  }
  try {
    return { kind: (await attempt()).migrations_differed ? "dataKept" : "done" };
  } catch (error) {
    const running = (await look())?.find(({ current }) => current);
    if (running && isTarget(running)) return { kind: "done" };
    if (codeOf(error) === UNFINISHED) return { kind: "unfinished" };
    // A refusal is certain: somebody else has changed the app since, and nothing of this is under way.
    return codeOf(error) === REFUSED && running ? { kind: "other", running } : { kind: "unknown" };
  }
}

export type RestoreBegin =
  | { kind: "begun"; job: AppVersionRestore }
  | { kind: "unsupported" | "notFound" | "stale" | "busy" }
  | { kind: "failed"; reason: string };

const SECOND_LOOK_MS = 1500;

/** Has the device build a version again of which only the source is left. Never asks twice. */
export async function beginAppRestore(
  client: LocalServerClient,
  app: string,
  { commit }: Pick<AppVersion, "commit">,
  revision: number,
  note: string,
): Promise<RestoreBegin> {
  const before = await fetchAppRestore(client, app).catch(() => undefined);
  try {
    return { kind: "begun", job: await restoreNasAppVersion(client, app, { commit, revision, note }) };
  } catch (error) {
    if (isUnsupportedVersionEndpoint(error)) return { kind: "unsupported" };
    const code = codeOf(error);
    if (code === NOT_FOUND) return { kind: "notFound" };
    if (code === REFUSED) return { kind: "stale" };
    if (code === BUSY) return { kind: "busy" };
    if (!isUnclear(error)) return { kind: "failed", reason: failureReason(error) };
    for (const wait of [0, SECOND_LOOK_MS]) {
      await pause(wait);
      const job = await fetchAppRestore(client, app).catch(() => undefined);
      if (job && job.restore_id !== before?.restore_id && job.target_commit === commit) return { kind: "begun", job };
    }
    return { kind: "failed", reason: failureReason(error) };
  }
}
