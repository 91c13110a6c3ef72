import { createRoot } from "react-dom/client";
import { RootCrashBoundary } from "./components/app-crash-boundary/root-crash-boundary.tsx";
import { ViewerPage } from "./components/preview/windows/viewer-page.tsx";
import { KitProvider } from "./components/ui/kit-provider.tsx";
import { explainErrorsWith, loadNotices } from "./components/ui/notify.tsx";
import { followOtherWindows, startLanguage } from "./i18n/index.ts";
import { startCrashReporting } from "./services/crash-reporting/index.ts";
import { resolveDeviceErrorFeedback } from "./services/local-server/failures/feedback.ts";
import { installAutoHideScrollbars } from "./services/page/auto-hide-scrollbars.ts";
import { keepKeysHere } from "./services/page/keys-stay-here.ts";
import { initAuthStore } from "./stores/auth/index.ts";
import { desktop } from "./utils/desktop.ts";
import { initTheme } from "./utils/theme/index.ts";
import { ThemeProvider } from "./utils/theme/theme-provider.tsx";
import "./styles.css";

/** The page of the windows that show one thing of a device beside the workspace. */
startCrashReporting();
initTheme();
followOtherWindows();
installAutoHideScrollbars();
keepKeysHere();
document.documentElement.classList.toggle("morvane-desktop-macos", desktop()?.platform === "darwin");
explainErrorsWith(resolveDeviceErrorFeedback);
initAuthStore();

const [payload] = await Promise.all([desktop()?.previewWindow?.takePayload?.(), startLanguage()]);
const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <RootCrashBoundary>
      <ThemeProvider>
        <KitProvider deviceOnline>
          <ViewerPage payload={payload ?? undefined} />
        </KitProvider>
      </ThemeProvider>
    </RootCrashBoundary>,
  );
}
await loadNotices();
