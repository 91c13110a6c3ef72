import { act, cleanup, render, screen, waitFor } from "@testing-library/react";
import { useRef } from "react";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { followFocus } from "./focus.ts";
import { useFocusReturn } from "./use-focus-return.ts";

afterEach(cleanup);

function Beside() {
  const part = useRef<HTMLElement>(null);
  useFocusReturn(part);
  return (
    <aside ref={part}>
      <button>More</button>
    </aside>
  );
}

const Page = ({ isOpen }: { isOpen: boolean }) => (
  <>
    <button>row</button>
    {isOpen && <Beside />}
    <div data-dropdown-popup="">
      <button>Delete</button>
    </div>
  </>
);

test.each([
  ["from there", ["More"]],
  ["through a menu", ["More", "Delete", "More"]],
])("whose part of the page closes gets back to where they came from: %s", async (_, way) => {
  onTestFinished(followFocus());
  const page = render(<Page isOpen />);
  act(() => ["row", ...way].forEach((name) => screen.getByText(name).focus()));
  page.rerender(<Page isOpen={false} />);
  await waitFor(() => expect(document.activeElement?.textContent).toBe("row"));
});
