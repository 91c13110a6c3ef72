import {
  createMemoryHistory,
  createRootRoute,
  createRoute,
  createRouter,
  RouterProvider,
} from "@tanstack/react-router";
import { act, render } from "@testing-library/react";
import type { ReactNode } from "react";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { loadNotices } from "#src/components/ui/notify.tsx";
import { parseSearch, stringifySearch } from "#src/routes/search.ts";

/** Draws a part of the workspace at an address, without the guards and screens around it. */
export async function renderInRouter(part: ReactNode, address = "/workspace/chat") {
  const root = createRootRoute({ component: () => <KitProvider>{part}</KitProvider> });
  const paths = ["/workspace/chat", "/workspace/chat/$agentId", "/workspace/schedules", "/workspace/$page"];
  const routes = paths.map((path) => createRoute({ getParentRoute: () => root, path }));
  const history = createMemoryHistory({ initialEntries: [address] });
  const router = createRouter({ routeTree: root.addChildren(routes), history, parseSearch, stringifySearch });
  await Promise.all([router.load(), loadNotices()]);
  await act(async () => render(<RouterProvider router={router as never} />));
  return router;
}
