import { createRoot } from "react-dom/client";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { TimelineSpecimens } from "#src/components/workspace/chat/dev/timeline-specimens.tsx";
import { ThemeProvider } from "#src/utils/theme/theme-provider.tsx";
import "#src/styles.css";

createRoot(document.getElementById("root")!).render(
  <ThemeProvider>
    <KitProvider deviceOnline>
      <TimelineSpecimens />
    </KitProvider>
  </ThemeProvider>,
);
