import { act, cleanup, render, renderHook, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { followFocus, lastFocusOutsideTransientOverlays } from "../overlay/focus.ts";
import { Modal } from "../modal.tsx";
import { type Confirm, ConfirmProvider, useConfirm, useOptionalConfirm } from "./confirm.tsx";

afterEach(cleanup);

let confirm: Confirm;
function Asker() {
  const ask = useConfirm();
  return (
    <button type="button" onClick={() => (confirm = ask)}>
      asker
    </button>
  );
}

async function start() {
  const user = userEvent.setup();
  const page = render(
    <ConfirmProvider>
      <Asker />
    </ConfirmProvider>,
  );
  await user.click(screen.getByText("asker"));
  const ask = (title: string) => {
    let answer!: Promise<boolean>;
    act(() => {
      answer = confirm({ title, confirmLabel: "Yes", cancelLabel: "No" });
    });
    return answer;
  };
  return { user, page, ask };
}

test("questions come one after the other, each with focus on the harmless answer", async () => {
  const { user, ask } = await start();
  const answers = [ask("First"), ask("Second"), ask("Third")];
  // Pressed twice before anything was on screen.
  expect(await ask("First")).toBe(false);
  for (const [title, keys] of [
    ["First", "{Tab}{Enter}"],
    ["Second", "{Enter}"],
    ["Third", "{Escape}"],
  ] as const) {
    await screen.findByRole("alertdialog", { name: title });
    await waitFor(() => expect(document.activeElement?.textContent).toBe("No"));
    // As the second press of a double click on what asked.
    await user.click(document.querySelector(".scrim")!);
    expect(document.activeElement?.textContent).toBe("No");
    await user.keyboard(keys);
  }
  expect(await Promise.all(answers)).toEqual([true, false, false]);
  await waitFor(() => expect(document.activeElement?.textContent).toBe("asker"));
});

test("an answered question is no place to go back to from the next one", async () => {
  onTestFinished(followFocus());
  const { user, ask } = await start();
  screen.getByText("asker").focus();
  const answer = ask("Sure?");
  await waitFor(() => expect(document.activeElement?.textContent).toBe("No"));
  expect(lastFocusOutsideTransientOverlays()?.textContent).toBe("asker");
  await user.keyboard("{Enter}");
  await answer;
});

test("when the answer removes what asked, the focus goes where the page begins", async () => {
  const { user, ask } = await start();
  const asked = document.body.appendChild(document.createElement("button"));
  asked.focus();
  const answer = ask("Stop?");
  await waitFor(() => expect(document.activeElement?.textContent).toBe("No"));
  const composer = document.body.appendChild(document.createElement("textarea"));
  composer.dataset["routeFocusAnchor"] = "";
  asked.remove();
  await user.keyboard("{Tab}{Enter}");
  expect(await answer).toBe(true);
  await waitFor(() => expect(document.activeElement).toBe(composer));
  composer.remove();
});

test("a dialog that follows from the answer keeps the focus", async () => {
  const user = userEvent.setup();
  function Page() {
    const ask = useConfirm();
    const [isOpen, setOpen] = useState(false);
    return (
      <>
        <button onClick={() => void ask({ title: "Go on?", confirmLabel: "Yes", cancelLabel: "No" }).then(setOpen)}>
          asker
        </button>
        <Modal open={isOpen} onClose={() => {}} title="Next">
          <input aria-label="name" />
        </Modal>
      </>
    );
  }
  render(<Page />, { wrapper: ConfirmProvider });
  await user.click(screen.getByText("asker"));
  await waitFor(() => expect(document.activeElement?.textContent).toBe("No"));
  await user.keyboard("{Tab}{Enter}");
  await screen.findByLabelText("name");
  await waitFor(() => expect(screen.queryByRole("alertdialog")).toBeNull());
  // A question gives the focus back right after it has gone.
  await new Promise((resolve) => setTimeout(resolve));
  expect(document.activeElement?.getAttribute("aria-label")).toBe("name");
});

test("a dialog that comes by itself waits for the answer, and one that asks stays open", async () => {
  const user = userEvent.setup();
  function Page({ hasNews }: { hasNews: boolean }) {
    const ask = useConfirm();
    return (
      <>
        <Modal open onClose={() => {}} title="Draft">
          <button onClick={() => void ask({ title: "Delete?", confirmLabel: "Yes", cancelLabel: "No" })}>asker</button>
        </Modal>
        <Modal open={hasNews} onClose={() => {}} title="News">
          <button>read</button>
        </Modal>
      </>
    );
  }
  const { rerender } = render(<Page hasNews={false} />, { wrapper: ConfirmProvider });
  await user.click(screen.getByText("asker"));
  await waitFor(() => expect(document.activeElement?.textContent).toBe("No"));
  rerender(<Page hasNews />);
  const titles = () => [...document.querySelectorAll("[role=dialog] h2")].map(({ textContent }) => textContent);
  expect(titles()).toEqual(["Draft"]);
  await user.keyboard("{Enter}");
  await waitFor(() => expect(titles()).toEqual(["Draft", "News"]));
  await waitFor(() => expect(document.activeElement?.textContent).toBe("Newsread"));
});

test("a question whose asker goes away counts as declined", async () => {
  const { page, ask } = await start();
  const answer = ask("Delete?");
  page.rerender(<ConfirmProvider>gone</ConfirmProvider>);
  expect(await answer).toBe(false);
});

test("without a provider a page either does without, or fails at once", () => {
  expect(renderHook(useOptionalConfirm).result.current).toBeNull();
  expect(() => renderHook(useConfirm)).toThrow("ConfirmProvider");
});
