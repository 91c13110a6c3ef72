import { createRoot } from "react-dom/client";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import "#src/styles.css";

const action = { label: "Open", onClick: () => (document.title = "opened") };
const notices = {
  Short: () => notify.success("Saved"),
  Offer: () => notify.info("Take the bread out of the oven", { action, duration: 600_000 }),
  Long: () => notify.warning("What was said of it is long. ".repeat(12), { duration: 600_000 }),
};

/** A sheet beside a rail, whose title row has a search field on wish. */
const hasSearch = location.search.includes("search");
createRoot(document.getElementById("root")!).render(
  <KitProvider>
    <div className="flex h-screen">
      <nav className="flex w-75 shrink-0 flex-col">
        {Object.entries(notices).map(([name, raise]) => (
          <button key={name} type="button" onClick={raise}>
            {name}
          </button>
        ))}
      </nav>
      <main className="relative min-w-0 flex-1">
        <ModuleFrame>
          <DesktopModuleHeader
            start={
              <h1 className="truncate">{"Why the power bill went up, and what can be done about it ".repeat(4)}</h1>
            }
            end={hasSearch ? <input aria-label="Search" /> : <button type="button">End</button>}
          />
          <div data-testid="text" className="overflow-y-auto">
            <button type="button" className="h-40 w-full" onClick={() => (document.title = "below")}>
              Below
            </button>
            <p style={{ height: 4000 }}>Text</p>
          </div>
        </ModuleFrame>
      </main>
    </div>
  </KitProvider>,
);
