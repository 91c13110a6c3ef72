import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import { type LocalServerClient, normalizeNasPath } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";

export type DownloadResult = { ok: boolean; canceled?: boolean };
type Source = Pick<LocalServerClient, "baseUrl" | "deviceSn" | "ensureAuth" | "getViewUrl">;

async function saveInBrowser(url: string, filename: string): Promise<DownloadResult> {
  const answer = await fetch(url, { cache: "no-store" });
  if (!answer.ok) throw new Error(`The device answered ${answer.status}`);
  const link = document.createElement("a");
  link.href = URL.createObjectURL(await answer.blob());
  link.download = filename;
  link.click();
  // The browser has taken the file over by then.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
  return { ok: true };
}

/** Saves a file of the device where the user wants it. Never fails: what went wrong is said. */
export async function downloadFile(client: Source, path: string, filename: string): Promise<DownloadResult> {
  try {
    await client.ensureAuth();
    const url = client.getViewUrl(path);
    const save = desktop()?.downloadFile;
    if (!save) return await saveInBrowser(url, filename);
    const { baseUrl, deviceSn } = client;
    const named = `/api/v1/file/view?path=${encodeURIComponent(normalizeNasPath(path))}`;
    const device = { baseUrl, deviceSn, path: named };
    const { ok, canceled, error } = await save({ url, filename, device });
    if (!ok && !canceled) throw new Error(error);
    return canceled ? { ok, canceled } : { ok };
  } catch (cause) {
    console.warn("[preview] a download failed", cause);
    notify.error(t("common:download.retry"), { cause });
    return { ok: false };
  }
}
