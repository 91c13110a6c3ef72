import "#src/i18n/profile.ts";
import type { TFunction } from "i18next";
import type { ShownUpdates } from "./desktop-update.ts";

export type UpdateCopy = { icon: "app" | "renderer"; title: string; description: string; detail?: string | undefined };

/** What the update dialog says. `t` has the profile texts. */
export function desktopUpdateDialogCopy({ app, renderer }: ShownUpdates, t: TFunction<"profile">): UpdateCopy {
  const version = app.update?.version ?? "";
  const title = t("desktopUpdate.title");
  const detail = app.error ?? undefined;
  const ofApp = (copy: Omit<UpdateCopy, "icon">): UpdateCopy => ({ icon: "app", ...copy });
  if (app.phase === "unsupported" || (app.phase === "error" && !app.update)) {
    // Pages that are ready are news, whether or not the application itself can look for any.
    return renderer.pending
      ? ofPages(renderer, t)
      : ofApp({ title, description: t("desktopUpdate.checkFailed"), detail });
  }
  switch (app.phase) {
    case "checking":
      return ofApp({ title, description: t("desktopUpdate.checking") });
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
      return ofApp({
        title: t("desktopUpdate.appDownloadFailedTitle"),
        description: t("desktopUpdate.appDownloadFailedDescription", { version }),
        detail: app.error || t("desktopUpdate.checkFailed"),
      });
    default:
      break;
  }
  return ofPages(renderer, t);
}

function ofPages({ pending, version }: ShownUpdates["renderer"], t: TFunction<"profile">): UpdateCopy {
  if (!pending) return { icon: "renderer", title: t("desktopUpdate.title"), description: t("desktopUpdate.upToDate") };
  return {
    icon: "renderer",
    title: t("desktopUpdate.rendererReadyTitle"),
    description: version ? t("desktopUpdate.rendererReadyVersion", { version }) : t("desktopUpdate.rendererReady"),
  };
}
