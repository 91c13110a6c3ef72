import type { DesktopDownloadRequest } from "#shared/bridge/task-calls.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/transfer.ts";
import { joinedUrl } from "#src/services/local-server/device-address.ts";
import { type LocalServerClient, normalizeNasPath } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { offerAddress, offerDownload } from "#src/utils/offer-download.ts";
import { isEnqueueRefused, taskCenterErrorToastKey } from "#src/utils/task-center-errors/index.ts";

/** `queued`: the task center has it, and tells how it ends. */
export type DownloadResult = { ok: boolean; queued?: true; canceled?: true };
type Source = Pick<
  LocalServerClient,
  "baseUrl" | "deviceSn" | "ensureAuth" | "getAuthToken" | "getTextWithin" | "getViewUrl"
>;
export type DownloadSource = DesktopDownloadRequest["files"][number];

type Outcome =
  | { kind: "unavailable" | "canceled" | "queued" | "refused" }
  | { kind: "rejected" | "uncertain"; error: unknown };

/** Asks for a folder once and hands all files to the task center. What it refuses for a known reason is said here. */
async function enqueueTaskCenterDownload(client: Source, files: readonly DownloadSource[]): Promise<Outcome> {
  const { tasks, dialogs, taskDownloads, capabilities } = desktop() ?? {};
  // A detached chat may save one file for each choice.
  const single = files.length === 1 ? taskDownloads : undefined;
  const enqueue = tasks?.enqueueDownload ?? single?.enqueueDownload;
  const choose = dialogs?.selectDownloadDirectory ?? single?.selectDownloadDirectory;
  if (!capabilities?.taskCenterFileDownload || !enqueue || !choose) return { kind: "unavailable" };
  const { paths } = await choose();
  const [targetDir] = paths;
  if (!targetDir) return { kind: "canceled" };
  await client.ensureAuth();
  const { baseUrl, deviceSn } = client;
  const sources = files.map((file) => ({ ...file, path: normalizeNasPath(file.path) }));
  try {
    await enqueue({ baseUrl, deviceSn, accessToken: client.getAuthToken() ?? "", targetDir, files: sources });
    return { kind: "queued" };
  } catch (error) {
    const key = taskCenterErrorToastKey(error);
    if (key) notify.error(t(key));
    return key ? { kind: "refused" } : { kind: isEnqueueRefused(error) ? "rejected" : "uncertain", error };
  }
}

/** Nobody knows whether the task center has taken these files. */
const uncertain = new WeakSet<Error>();

/** Why several files don't come, under their common name. Whoever tries again at once might get them twice, so that is said, too. */
export function tellDownloadFailure(cause: unknown, name: string): void {
  if (cause instanceof Error && uncertain.has(cause)) notify.info(t("transfer:mayBeQueued", { name }));
  else notify.error(t("common:download.retry"), { cause });
}

/** Both false: this window has no task center for these files, and they are saved one by one. */
export async function enqueueDesktopBatchDownload(
  client: LocalServerClient,
  files: readonly DownloadSource[],
): Promise<{ queued: boolean; canceled: boolean }> {
  const outcome = await enqueueTaskCenterDownload(client, files);
  if (outcome.kind === "uncertain" && outcome.error instanceof Error) uncertain.add(outcome.error);
  if ("error" in outcome) throw outcome.error;
  const { kind } = outcome;
  return { queued: kind === "queued", canceled: kind === "canceled" || kind === "refused" };
}

/** More of a file isn't held in memory. */
const MOST_HELD = 64 * 1024 * 1024;

function offer(file: Blob, filename: string): DownloadResult {
  if (!offerDownload(file, filename)) throw new Error("The browser took no file");
  return { ok: true };
}

async function saveInBrowser(url: string, filename: string): Promise<DownloadResult> {
  const answer = await fetch(url, { cache: "no-store" });
  if (!answer.ok) throw new Error(`The device answered ${answer.status}`);
  // From other places than its page's own a browser would show the file instead.
  const isOwn = URL.parse(url, location.href)?.origin === location.origin;
  if (isOwn && Number(answer.headers.get("content-length")) > MOST_HELD) {
    await answer.body?.cancel();
    offerAddress(url, filename);
    return { ok: true };
  }
  return offer(await answer.blob(), filename);
}

/** Without a task center: the user names the file, and the page hears when it is saved. */
async function saveAs(client: Source, path: string, filename: string): Promise<DownloadResult> {
  await client.ensureAuth();
  const isOfDevice = isDeviceFile(client, path);
  const text = isOfDevice ? undefined : await client.getTextWithin(path);
  if (text !== undefined) return offer(new Blob([text]), filename);
  const url = client.getViewUrl(path);
  const save = desktop()?.downloadFile;
  if (!save) return saveInBrowser(url, filename);
  const { baseUrl, deviceSn } = client;
  const named = `/api/v1/file/view?path=${encodeURIComponent(normalizeNasPath(path))}`;
  const device = { baseUrl, deviceSn, path: named };
  const { ok, canceled, error } = await save({ url, filename, ...(isOfDevice && { device }) });
  if (!ok && !canceled) throw new Error(error);
  return canceled ? { ok, canceled } : { ok };
}

/** Some clients show snapshots, or files of this computer, at addresses of their own; only a device's file is a task. */
function isDeviceFile(client: Source, path: string): boolean {
  const shown = URL.parse(client.getViewUrl(path));
  const plain = URL.parse(joinedUrl(client.baseUrl, "/api/v1/file/view"));
  if (!shown || !plain || shown.origin !== plain.origin || shown.pathname !== plain.pathname || shown.hash)
    return false;
  const keys = [...shown.searchParams.keys()];
  return keys.every((key) => key === "path" || key === "token") && shown.searchParams.getAll("path").length === 1;
}

/**
 * Saves a file of the device where the user wants it. Never fails: what went wrong is said. With `requireSidecar` it is
 * the task center's or nobody's.
 */
export async function downloadFile(
  client: Source,
  path: string,
  filename: string,
  { requireSidecar = false } = {},
): Promise<DownloadResult> {
  try {
    const outcome: Outcome = isDeviceFile(client, path)
      ? await enqueueTaskCenterDownload(client, [{ path, filename }])
      : { kind: "unavailable" };
    if (outcome.kind === "queued") {
      notify.info(t("transfer:started", { name: filename }), { id: "transfer-started" });
      return { ok: true, queued: true };
    }
    if (outcome.kind === "canceled" || outcome.kind === "refused") return { ok: false, canceled: true };
    if (outcome.kind === "uncertain") {
      console.warn("[preview] nobody knows whether the download was queued", outcome.error);
      notify.info(t("transfer:mayBeQueued", { name: filename }));
      return { ok: false };
    }
    if (outcome.kind === "rejected" && requireSidecar) throw outcome.error;
    return await saveAs(client, path, filename);
  } catch (cause) {
    console.warn("[preview] a download failed", cause);
    notify.error(t("common:download.retry"), { cause });
    return { ok: false };
  }
}
