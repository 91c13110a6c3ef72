import { act, cleanup, render, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { installKey, setInstalling } from "#src/stores/app-store/register.ts";
import type { StoreCard } from "#src/stores/app-store/sources.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { StoreRow } from "../store/store-rows.tsx";
import { InstalledAppRow } from "./installed-rows.tsx";
import { useAppRuntimeUsage } from "./usage.tsx";

/** Whoever draws a row reads its description. */
function counted<Of extends object>(one: Of): { one: Of; drawn: () => number } {
  let times = 0;
  Object.defineProperty(one, "description", { get: () => String(++times && "text"), enumerable: true });
  return { one, drawn: () => times };
}
const nothing = () => {};

test("while one app installs, no other card is drawn again", () => {
  onTestFinished(cleanup);
  const cards = Array.from({ length: 11 }, (_, at) => {
    const { one: qapp, drawn } = counted({
      name: `App ${at}`,
      slug: `app-${at}`,
      size_bytes: 1,
      icon_emoji: "",
      icon_url: "",
    });
    return { item: { kind: "qapp", key: `asset-${at}`, qapp } as unknown as StoreCard, drawn };
  });
  render(
    <ul>
      {cards.map(({ item }) => (
        <StoreRow key={item.key} item={item} hintId={undefined} blocked={false} onAction={nothing} />
      ))}
    </ul>,
  );
  const others = () => cards.slice(0, 10).map(({ drawn }) => drawn());
  const before = others();
  for (const percent of [1, 20, 40, 60, 80, 99])
    act(() => setInstalling(installKey("", "asset-10"), { percent, operation: "install" }));
  expect(screen.getByText("Installing 99 %")).toBeTruthy();
  expect(others()).toEqual(before);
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
          <InstalledAppRow
            // oxlint-disable-next-line react/no-array-index-key -- several have one name
            key={at}
            app={one}
            isPinned={false}
            inStore={inStore}
            onAction={nothing}
            onStore={nothing}
          />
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
  await waitFor(() => expect(figures()).not.toBe(first), { timeout: 20_000 });
  expect(rows.map(({ drawn }) => drawn())).toEqual(before);
});
