import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { loadStore, useAppStore } from "#src/stores/app-store/store.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { AppLists } from "./app-lists.tsx";
import { InstalledAppRow } from "./installed-rows.tsx";
import { useAppRuntimeUsage } from "./usage.tsx";

/** Whoever draws a row reads its description. */
function counted<Of extends object>(one: Of): { one: Of; drawn: () => number } {
  let times = 0;
  Object.defineProperty(one, "description", { get: () => String(++times && "text"), enumerable: true });
  return { one, drawn: () => times };
}
const nothing = () => {};

test("while one app installs, no other card of the page is drawn again", async () => {
  onTestFinished(cleanup);
  await connectedPage();
  await loadStore(getCurrentLocalServerClient()!);
  let drawn: string[] = [];
  for (const app of useAppStore.getState().sources!.catalog) {
    const plain = { ...app };
    Object.defineProperty(app, "toJSON", { value: () => plain });
    // Whoever draws a row reads its size, and nobody else.
    Object.defineProperty(app, "size_bytes", { get: () => (drawn.push(app.slug), plain.size_bytes) });
  }
  await renderInRouter(<AppLists query="" onCreate={nothing} />, "/workspace/apps");
  fireEvent.click(await screen.findByRole("tab", { name: "All apps" }));
  const soup = within(await screen.findByTestId("generated-app.store.soup-of-the-day"));
  await waitFor(() => expect(useAppStore.getState()).toMatchObject({ settled: true, community: expect.anything() }));
  drawn = [];
  fireEvent.click(soup.getByRole("button", { name: "Install Soup of the day" }));
  await soup.findByText("Installing 62%");
  expect([...new Set(drawn)]).toEqual(["soup-of-the-day"]);
});

const inStore = { submission: undefined, card: undefined, isMine: false };

test("new figures of 300 apps draw the figures alone", async () => {
  onTestFinished(cleanup);
  const { home } = await connectedPage();
  const known = await getCurrentLocalServerClient()!.listNasApps();
  const rows = Array.from({ length: 300 }, (_, at) => counted({ ...known[at % known.length]! }));
  function List() {
    useAppRuntimeUsage(true);
    return (
      <ul>
        {rows.map(({ one }, at) => (
          <InstalledAppRow key={at} app={one} isPinned={false} inStore={inStore} onAction={nothing} onStore={nothing} />
        ))}
      </ul>
    );
  }
  const { container } = render(<List />);
  const figures = () =>
    [...container.querySelectorAll("[data-app-usage]")].map(({ textContent }) => textContent).join();
  await waitFor(() => expect(figures()).not.toBe(""));
  const [first, before] = [figures(), rows.map(({ drawn }) => drawn())];
  await home.world.putForward(60_000);
  await waitFor(() => expect(figures()).not.toBe(first));
  expect(rows.map(({ drawn }) => drawn())).toEqual(before);
});
