import { createRoot } from "react-dom/client";
import { KitProvider } from "../components/ui/kit-provider.tsx";
import { initTheme } from "../utils/theme/index.ts";
import { followOtherWindows, startLanguage } from "../i18n/meeting.ts";
import { WidgetPage } from "./widget-page.tsx";
import "../styles.css";

/** The small window above all programs that shows a recording. */
initTheme();
await startLanguage();
followOtherWindows();
const root = document.getElementById("meeting-recording-widget-root");
if (!root) throw new Error("Meeting recording widget root is missing");
createRoot(root).render(
  <KitProvider deviceOnline>
    <WidgetPage />
  </KitProvider>,
);
