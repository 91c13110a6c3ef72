import type { ViewerPayload } from "#shared/bridge/preview-calls.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import type { KindInputs } from "./kinds/kind-inputs.ts";

type File = Pick<KindInputs, "path" | "filename" | "size" | "fileType">;

/** What a new window has to know to talk with the same device at once. */
export function deviceForWindow(client: Pick<LocalServerClient, "baseUrl" | "deviceSn" | "getAuthToken">) {
  const { baseUrl, deviceSn } = client;
  const localAccessToken = client.getAuthToken();
  return { baseUrl, deviceSn, ...(localAccessToken !== undefined && { localAccessToken }) };
}

type Media = Omit<Extract<ViewerPayload, { mode: "media" }>, "mode" | "baseUrl" | "deviceSn" | "localAccessToken">;

/** The same for pictures, films and sound of a list. */
export async function openNativeMediaPreview(client: LocalServerClient, media: Media): Promise<boolean> {
  const host = desktop()?.previewWindow;
  if (!host?.open) return false;
  return host.open({ mode: "media", ...deviceForWindow(client), ...media }).then(
    () => true,
    () => false,
  );
}

/** Opens a file in a window of its own. False where there are no such windows: the caller then shows it in place. */
export async function openNativeFilePreview(
  { baseUrl, deviceSn }: Pick<LocalServerClient, "baseUrl" | "deviceSn">,
  { path, filename, size = 0, fileType }: File,
): Promise<boolean> {
  const host = desktop()?.previewWindow;
  if (!host?.supportsFilePreview || !host.open) return false;
  const file = { path, filename, size, ...(fileType !== undefined && { fileType }) };
  return host.open({ mode: "file", baseUrl, deviceSn, file }).then(
    () => true,
    () => false,
  );
}
