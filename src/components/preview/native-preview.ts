import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import type { KindInputs } from "./kinds/kind-inputs.ts";

type File = Pick<KindInputs, "path" | "filename" | "size" | "fileType">;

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
