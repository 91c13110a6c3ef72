import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { optional, record, text } from "#shared/readers.ts";
import { filesPage } from "#src/components/workspace/files/pages.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  /** The folder that is shown, and the file that is chosen in it. */
  path: optional(text(4096)),
  select: optional(text(4096)),
});

export const filesRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/files",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  component: lazyRouteComponent(filesPage, "FilesPage"),
});
