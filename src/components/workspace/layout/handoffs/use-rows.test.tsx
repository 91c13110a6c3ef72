import { cleanup, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { useRows } from "./use-rows.ts";

afterEach(cleanup);

/** As the application's own: the page comes a moment after its place was chosen. */
function Window() {
  useRows();
  const [isOpen, setOpen] = useState(false);
  const [place, setPlace] = useState("Chat");
  const [page, setPage] = useState("Chat");
  const choose = (next: string) => {
    setPlace(next);
    setTimeout(() => setPage(next), 30);
  };
  const row = (name: string) => (
    <button data-row-stop="" aria-current={place === name ? "page" : undefined} onClick={() => choose(name)}>
      {name}
    </button>
  );
  return (
    <>
      <aside data-workspace-rail="">
        {row("Chat")}
        {row("Meetings")}
        <button data-row-stop="" aria-expanded={isOpen} aria-controls="more" onClick={() => setOpen(true)}>
          More
        </button>
        <div id="more" hidden={!isOpen}>
          {row("Files")}
        </div>
        <button data-conversation="">Fish for dinner</button>
      </aside>
      <main>
        <button>Sort</button>
        <div key={page} data-focus-home="input">
          <input aria-label={`In ${page}`} />
        </div>
      </main>
    </>
  );
}

test("arrows and letters lead along the places, and who chooses one goes on in its page", async () => {
  render(<Window />);
  const focused = () => document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.textContent;
  screen.getByText("Chat").focus();
  const visited: unknown[] = [];
  for (const key of ["{ArrowDown}", "{ArrowDown}", "{ArrowDown}", "{ArrowUp}"]) {
    await userEvent.keyboard(key);
    visited.push(focused());
  }
  expect(visited).toEqual(["Meetings", "More", "Fish for dinner", "More"]);
  // It stands in a group that is closed.
  await userEvent.keyboard("f");
  await waitFor(() => expect(focused()).toBe("Files"));
  await userEvent.keyboard("{Enter}");
  expect(focused()).toBe("Files");
  await waitFor(() => expect(focused()).toBe("In Files"));
});

/** Its rows are hidden until the list knows their height. */
function Meetings({ isMeasured }: { isMeasured: boolean }) {
  useRows();
  return (
    <>
      <aside data-workspace-rail="">
        <button data-row-stop="" aria-current="page">
          Meetings
        </button>
      </aside>
      <main data-focus-home="button">
        <button>Record</button>
        <div style={{ visibility: isMeasured ? undefined : "hidden" }}>
          <button data-row-stop="">School roof</button>
        </div>
      </main>
    </>
  );
}

test("who comes to a list waits for its first row, and never begins at a button above it", async () => {
  const page = render(<Meetings isMeasured={false} />);
  const record = vi.spyOn(screen.getByText("Record"), "focus");
  const looks = vi.spyOn(screen.getByText("School roof"), "matches");
  screen.getByText("Meetings").focus();
  await userEvent.keyboard("{Enter}");
  looks.mockClear();
  await waitFor(() => expect(looks).toHaveBeenCalled());
  page.rerender(<Meetings isMeasured />);
  await waitFor(() => expect(document.activeElement?.textContent).toBe("School roof"));
  expect(record).not.toHaveBeenCalled();
});

/** A long list that has drawn one row. */
function LongList() {
  useRows();
  return (
    <main>
      <input aria-label="Search" />
      <div data-testid="list">
        <button data-row-stop="">The hundredth</button>
      </div>
    </main>
  );
}

test("a held arrow leads to the search above a list only once the list stands at its beginning", async () => {
  render(<LongList />);
  const list = screen.getByTestId("list");
  const row = screen.getByText("The hundredth");
  row.focus();
  list.scrollTop = 6000;
  await userEvent.keyboard("{ArrowUp}");
  expect(document.activeElement).toBe(row);
  list.scrollTop = 0;
  await userEvent.keyboard("{ArrowUp}");
  expect(document.activeElement).toBe(screen.getByLabelText("Search"));
});
