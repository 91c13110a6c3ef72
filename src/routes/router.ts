import { createHashHistory, createRouter, type RouterHistory } from "@tanstack/react-router";
import { parseSearch, stringifySearch } from "./search.ts";
import { routeTree } from "./tree.ts";

export const createPageRouter = (history: RouterHistory = createHashHistory()) =>
  createRouter({ routeTree, history, parseSearch, stringifySearch });

declare module "@tanstack/react-router" {
  interface Register {
    router: ReturnType<typeof createPageRouter>;
  }
}
