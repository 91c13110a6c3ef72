import {
  createMemoryHistory,
  createRootRoute,
  createRoute,
  createRouter,
  RouterProvider,
} from "@tanstack/react-router";
import { Link, Outlet } from "@tanstack/react-router";
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { renderInRouter } from "#test/support/in-router.tsx";
import { RootCrashBoundary } from "./root-crash-boundary.tsx";
import { captureRouteCrash, RouteCrashView } from "./route-crash-view.tsx";

beforeEach(() => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

function Broken(): never {
  throw new TypeError("no list for ada@example.com\nsecond line");
}

test("a crash shows a masked summary, and the report is copied", async () => {
  const user = userEvent.setup();
  render(
    <RootCrashBoundary>
      <Broken />
    </RootCrashBoundary>,
  );
  const summary = (await screen.findByText(/TypeError/)).textContent;
  expect(summary).toBe("TypeError: no list for <removed>\nBroken\n0 (unbuilt) · /");
  await user.click(screen.getByRole("button", { name: "Copy report" }));
  await screen.findByRole("button", { name: "Copied" });
  expect(await navigator.clipboard.readText()).toContain(`${summary}\n\nTypeError: no list for <removed>\nsecond line`);
});

test("a crash in one module leaves the rest usable", async () => {
  const root = createRootRoute({
    component: () => (
      <>
        <Link to={"/other" as "."}>Other</Link>
        <Outlet />
      </>
    ),
  });
  const broken = createRoute({ getParentRoute: () => root, path: "/broken/$id", component: Broken });
  const other = createRoute({ getParentRoute: () => root, path: "/other", component: () => <p>All well</p> });
  const router = createRouter({
    routeTree: root.addChildren([broken, other]),
    history: createMemoryHistory({ initialEntries: ["/broken/7"] }),
    defaultErrorComponent: RouteCrashView,
    defaultOnCatch: captureRouteCrash,
  });
  render(<RouterProvider router={router as never} />);
  const summary = await screen.findByText(/TypeError/);
  expect(summary.textContent).toBe("TypeError: no list for <removed>\nBroken\n0 (unbuilt) · /broken/$id");
  await userEvent.click(screen.getByText("Other"));
  await screen.findByText("All well");
});

test("what the router tells of a crash is shown before it is reported", async () => {
  await renderInRouter(<RouteCrashView error="plain" info={{ componentStack: "\n    at div\n    at ChatPanel" }} />);
  expect((await screen.findByText(/plain/)).textContent).toBe("Error: plain\nChatPanel\n0 (unbuilt) · /workspace/chat");
});
