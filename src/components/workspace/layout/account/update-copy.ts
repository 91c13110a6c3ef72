import type { TFunction } from "i18next";
import type { ShownUpdates } from "./desktop-update.ts";

export type UpdateCopy = { icon: "app" | "renderer"; title: string; description: string; detail?: string | undefined };

/** What the update dialog says. `t` has the profile texts. */
export function desktopUpdateDialogCopy({ app, renderer }: ShownUpdates, t: TFunction<"profile">): UpdateCopy {
  const version = app.update?.version ?? "";
  const title = t("desktopUpdate.title");
  const detail = app.error ?? undefined;
  const ofApp = (copy: Omit<UpdateCopy, "icon">): UpdateCopy => ({ icon: "app", ...copy });
  switch (app.phase) {
    case "checking":
      return ofApp({ title, description: t("desktopUpdate.checking") });
    case "unsupported":
      return ofApp({ title, description: t("desktopUpdate.checkFailed"), detail });
    case "downloading":
      return ofApp({
        title: t("desktopUpdate.appDownloadingTitle"),
        description: t("desktopUpdate.appDownloadingDescription", {
          version,
          percent: Math.round(app.progress?.percent ?? 0),
        }),
      });
    case "available":
      return ofApp({
        title: t("desktopUpdate.appAvailableTitle"),
        description: t("desktopUpdate.appAvailable", { version }),
      });
    case "downloaded":
      return ofApp({
        title: t("desktopUpdate.installConfirmTitle"),
        description: t(app.installOnQuit ? "desktopUpdate.installsOnQuit" : "desktopUpdate.installConfirm", {
          version,
        }),
        detail: app.error === "restart-prevented" ? t("desktopUpdate.restartPrevented") : detail,
      });
    case "restarting":
      return ofApp({ title, description: t("desktopUpdate.restarting") });
    case "error":
      if (!app.update) return ofApp({ title, description: t("desktopUpdate.checkFailed"), detail });
      return ofApp({
        title: t("desktopUpdate.appDownloadFailedTitle"),
        description: t("desktopUpdate.appDownloadFailedDescription", { version }),
        detail: app.error || t("desktopUpdate.checkFailed"),
      });
    default:
      break;
  }
  if (!renderer.pending) return { icon: "renderer", title, description: t("desktopUpdate.upToDate") };
  return {
    icon: "renderer",
    title: t("desktopUpdate.rendererReadyTitle"),
    description: renderer.version
      ? t("desktopUpdate.rendererReadyVersion", { version: renderer.version })
      : t("desktopUpdate.rendererReady"),
  };
}
