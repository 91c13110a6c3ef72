import { create } from "zustand";
import { t } from "#src/i18n/privacy.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";
import { offerDownload } from "#src/utils/offer-download.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { type AccountDataExportResult, createAccountDataExport } from "./build.ts";

type Stage = "idle" | "reading" | "saving" | "error";
const nothing = { completed: 0, total: 0 };

/** The one copy of the account's data that is being made. */
export const useAccountDataExportStore = create<{ stage: Stage; completed: number; total: number }>(() => ({
  stage: "idle",
  ...nothing,
}));
const show = useAccountDataExportStore.setState;

const isBusy = (stage: Stage) => stage === "reading" || stage === "saving";

/** Saves what the cloud knows of the account where the user wants it. */
export async function startAccountDataExport(): Promise<void> {
  if (isBusy(useAccountDataExportStore.getState().stage)) return;
  // Whoever has signed out takes nothing along, and nobody else gets it.
  const { isOver: isStale } = standingNow();
  show({ stage: "reading", ...nothing });
  try {
    const result = await createAccountDataExport(new Date(), (completed, total) => {
      if (!isStale()) show({ completed, total });
    });
    if (isStale()) return show({ stage: "idle", ...nothing });
    show({ stage: "saving", ...nothing });
    const outcome = await downloadAccountDataExport(result);
    show({ stage: "idle", ...nothing });
    if (isStale() || outcome === "cancelled") return undefined;
    if (outcome === "failed") tellUser("error", t("privacy:export.failed"));
    else if (result.partial) tellUser("warning", t("privacy:export.partial"));
    else tellUser("success", t("privacy:export.success"));
  } catch (error) {
    console.warn("[data-export] failed:", error);
    if (!isStale()) tellUser("error", t("privacy:export.failed"));
    show({ stage: isStale() ? "idle" : "error", ...nothing });
  }
  return undefined;
}

async function downloadAccountDataExport({
  bytes,
  filename,
}: AccountDataExportResult): Promise<"ok" | "cancelled" | "failed"> {
  const save = desktop()?.saveDataExport;
  if (save) {
    const answer = await save({ filename, bytes });
    if (answer.ok) return "ok";
    return "canceled" in answer ? "cancelled" : "failed";
  }
  return offerDownload(new Blob([bytes], { type: "application/zip" }), filename) ? "ok" : "failed";
}
