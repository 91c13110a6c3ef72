import { designSystemRoute } from "./design-system.tsx";
import { entryRoute } from "./entry.tsx";
import { rootRoute } from "./root.tsx";
import { workspaceRoute } from "./workspace.tsx";

/** Every route, registered once. A new page is a file beside this one and a line here. */
export const routeTree = rootRoute.addChildren([
  entryRoute,
  workspaceRoute.addChildren(import.meta.env.DEV ? [designSystemRoute] : []),
]);
