import { createRoute } from "@tanstack/react-router";
import { rootRoute } from "./root.tsx";

export const entryRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/",
  component: () => <h1 className="p-8 text-display">Morvane Tolv</h1>,
});
