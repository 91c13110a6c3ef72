import { createRoute, lazyRouteComponent, redirect } from "@tanstack/react-router";
import { optional, record, text } from "#shared/readers.ts";
import { filesHub } from "#src/components/workspace/files/pages.ts";
import { workspaceRoute } from "./workspace.tsx";

/** Which of the files are shown: a folder, a kind or a tag. */
const readSearch = record({ path: optional(text(4096)), view: optional(text(32)), tag: optional(text(256)) });
const validateSearch = (search: Record<string, unknown>) => readSearch(search) ?? {};

export const allFilesRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/files/all",
  validateSearch,
  component: lazyRouteComponent(filesHub, "FilesHub"),
});

/** Its former address. */
export const contextRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/context",
  validateSearch,
  beforeLoad: ({ search }) => {
    throw redirect({ to: "/workspace/files/all", search, replace: true });
  },
});
