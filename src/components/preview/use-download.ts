import { useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { downloadFile } from "./download-file.ts";

/** For the button that saves a file of the device: one press, one download. */
export function useDownload(client: LocalServerClient | undefined, path: string, filename: string) {
  const [isSaving, setSaving] = useState(false);
  const download = async () => {
    if (!client) return;
    setSaving(true);
    await downloadFile(client, path, filename);
    setSaving(false);
  };
  return { isSaving, save: () => void download() };
}
