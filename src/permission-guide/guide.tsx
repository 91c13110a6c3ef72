import { createRoot } from "react-dom/client";
import { KitProvider } from "../components/ui/kit-provider.tsx";
import { followOtherWindows, startLanguage } from "../i18n/memory.ts";
import { initTheme } from "../utils/theme/index.ts";
import { GuidePage } from "./guide-page.tsx";
import "../styles.css";

/** The small window above the system's settings. */
initTheme();
await startLanguage();
followOtherWindows();
const root = document.getElementById("permission-guide-root");
if (!root) throw new Error("Permission guide root is missing");
createRoot(root).render(
  <KitProvider>
    <GuidePage />
  </KitProvider>,
);
