import { createRoot } from "react-dom/client";
import { AppCrashView } from "#src/components/app-crash-boundary/app-crash-view.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { InfoRow } from "#src/components/ui/settings/rows.tsx";
import "#src/styles.css";

const long = "as long as a file name can be ".repeat(30);

createRoot(document.getElementById("root")!).render(
  <KitProvider>
    <div data-testid="row">
      <InfoRow label={long} value={long} />
    </div>
    <Button onClick={() => notify.info(long, { description: long })}>Tell</Button>
    <AppCrashView error={`no module at ${long.replaceAll(" ", "/")}`} />
  </KitProvider>,
);
