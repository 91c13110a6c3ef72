import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { createRef, useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { Button } from "./button.tsx";
import { Dropdown } from "./dropdown.tsx";
import { Modal } from "./modal.tsx";

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

function Nested() {
  const [open, setOpen] = useState(0);
  const [gone, setGone] = useState(false);
  return (
    <main>
      <button type="button">first of the page</button>
      {!gone && (
        <button type="button" onClick={() => setOpen(1)}>
          open outer
        </button>
      )}
      <Modal open={open > 0} onClose={() => setOpen(0)} title="Outer">
        <button type="button" tabIndex={0} disabled>
          not yet
        </button>
        <input type="checkbox" aria-label="name" />
        <button type="button" onClick={() => setOpen(2)}>
          open inner
        </button>
        <button type="button" onClick={() => setGone(true)}>
          remove opener
        </button>
        <Dropdown items={[{ key: "a", label: "Item" }]} onSelect={() => {}}>
          <Button>menu</Button>
        </Dropdown>
      </Modal>
      <Modal open={open > 1} onClose={() => setOpen(1)} title="Inner" closable={false}>
        nothing to focus
      </Modal>
    </main>
  );
}

const dialogs = () => screen.queryAllByRole("dialog").filter((dialog) => dialog.dataset["state"] === "open");
const names = () => dialogs().map((dialog) => dialog.textContent?.slice(0, 5));
const focused = () => document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.textContent;

test("Escape closes the topmost dialog only, and focus goes back the way it came", async () => {
  const user = userEvent.setup();
  render(<Nested />);
  await user.click(screen.getByText("open outer"));
  expect(screen.getByRole("dialog", { name: "Outer" })).toBe(document.activeElement);
  await user.click(screen.getByText("open inner"));
  expect(names()).toEqual(["Outer", "Inner"]);
  await user.keyboard("{Escape}");
  expect(names()).toEqual(["Outer"]);
  await waitFor(() => expect(focused()).toBe("open inner"));
  await user.keyboard("{Escape}");
  expect(names()).toEqual([]);
  await waitFor(() => expect(focused()).toBe("open outer"));
});

test("a dialog that opens together with the one that holds it lies above it, each time, and its field has the focus", async () => {
  const user = userEvent.setup();
  function Settings() {
    const [open, setOpen] = useState({ settings: false, question: false });
    return (
      <main>
        <button type="button" onClick={() => setOpen({ settings: true, question: true })}>
          new
        </button>
        <Modal open={open.settings} onClose={() => setOpen({ settings: false, question: false })} title="Settings">
          <button type="button">first of the settings</button>
          <Modal open={open.question} onClose={() => setOpen({ ...open, question: false })} title="Name">
            <input aria-label="name" />
          </Modal>
        </Modal>
      </main>
    );
  }
  render(<Settings />);
  const height = (name: string) =>
    Number(screen.getByRole("dialog", { name }).closest<HTMLElement>("[style*=z-index]")?.style.zIndex);
  for (const isGone of [true, false, true]) {
    await user.click(screen.getByText("new"));
    expect([height("Name") > height("Settings"), focused()]).toEqual([true, "name"]);
    await user.keyboard("{Escape}");
    // Not to what lies behind the settings.
    await waitFor(() => expect(screen.getByRole("dialog", { name: "Settings" })).toBe(document.activeElement));
    await user.keyboard("{Escape}");
    await waitFor(() => expect(focused()).toBe("new"));
    if (isGone) await waitFor(() => expect(screen.queryAllByRole("dialog")).toEqual([]));
  }
});

test("what got the focus while a dialog was closing keeps it", async () => {
  const field = createRef<HTMLInputElement>();
  function Asked() {
    const [open, setOpen] = useState(false);
    const agree = () => {
      setOpen(false);
      field.current?.focus();
    };
    return (
      <main>
        <input aria-label="name" ref={field} />
        <button type="button" onClick={() => setOpen(true)}>
          ask
        </button>
        <Modal open={open} onClose={() => setOpen(false)} title="Agree?">
          <button type="button" onClick={agree}>
            agree
          </button>
        </Modal>
      </main>
    );
  }
  const user = userEvent.setup();
  render(<Asked />);
  await user.click(screen.getByText("ask"));
  await user.click(screen.getByText("agree"));
  await act(async () => {});
  expect(focused()).toBe("name");
});

test("Tab stays inside, also in a dialog without anything to focus", async () => {
  const user = userEvent.setup();
  render(<Nested />);
  await user.click(screen.getByText("open outer"));
  await user.tab();
  expect(focused()).toBe("name");
  await user.tab({ shift: true });
  expect(focused()).toBe("Close");
  await user.tab();
  expect(focused()).toBe("name");
  await user.click(screen.getByText("open inner"));
  await user.tab();
  expect(screen.getByRole("dialog", { name: "Inner" })).toBe(document.activeElement);
});

test("when the opener is gone, focus finds the place around it", async () => {
  const user = userEvent.setup();
  render(<Nested />);
  await user.click(screen.getByText("open outer"));
  await user.click(screen.getByText("remove opener"));
  await user.keyboard("{Escape}");
  await waitFor(() => expect(focused()).toBe("first of the page"));
});

test("a dialog that takes the place of another leads back to where that came from, or beside it", async () => {
  const user = userEvent.setup();
  function Steps() {
    const [step, setStep] = useState(0);
    const [gone, setGone] = useState(false);
    const close = () => setStep(0);
    return (
      <section>
        <button type="button">first of the page</button>
        {!gone && (
          <button type="button" onClick={() => setStep(1)}>
            open
          </button>
        )}
        <button type="button">next</button>
        {step === 1 && (
          <Modal open onClose={close} title="First">
            <button onClick={() => setStep(2)}>go on</button>
          </Modal>
        )}
        {step === 2 && (
          <Modal open onClose={close} title="Second">
            <button onClick={() => setGone(true)}>remove</button>
          </Modal>
        )}
      </section>
    );
  }
  render(<Steps />);
  for (const [isRemoved, back] of [
    [false, "open"],
    [true, "next"],
  ] as const) {
    await user.click(screen.getByText("open"));
    await user.click(screen.getByText("go on"));
    if (isRemoved) await user.click(screen.getByText("remove"));
    await user.keyboard("{Escape}");
    await waitFor(() => expect(focused()).toBe(back));
  }
});

test("a button that is busy with what the dialog asks gets the focus back", async () => {
  const page = (open: boolean) => (
    <main>
      <button type="button">first of the page</button>
      <Button busy>Sign in</Button>
      <Modal open={open} onClose={() => {}} title="Question" />
    </main>
  );
  const { rerender } = render(page(false));
  screen.getByText("Sign in").focus();
  rerender(page(true));
  rerender(page(false));
  await waitFor(() => expect(focused()).toBe("Sign in"));
});

test("when another screen has come over the page meanwhile, focus goes on there", async () => {
  const pages = (isCovered: boolean, open: boolean) => (
    <>
      <main inert={isCovered}>
        <button type="button">opener</button>
      </main>
      {isCovered && <button type="button">Try again</button>}
      <Modal open={open} onClose={() => {}} title="Question" />
    </>
  );
  const { rerender } = render(pages(false, false));
  screen.getByText("opener").focus();
  rerender(pages(false, true));
  rerender(pages(true, true));
  rerender(pages(true, false));
  await waitFor(() => expect(focused()).toBe("Try again"));
});

test("an input method's Escape and a menu's Escape leave the dialog open", async () => {
  const user = userEvent.setup();
  render(<Nested />);
  await user.click(screen.getByText("open outer"));
  fireEvent.keyDown(screen.getByLabelText("name"), { key: "Escape", isComposing: true });
  fireEvent.keyDown(screen.getByLabelText("name"), { key: "Escape", keyCode: 229 });
  await user.click(screen.getByText("menu"));
  await user.keyboard("{Escape}");
  expect(names()).toEqual(["Outer"]);
  await waitFor(() => expect(focused()).toBe("menu"));
});

test("ten dialogs opened and closed leave no listener behind", async () => {
  const user = userEvent.setup();
  const places = [window, document];
  const added = places.map((place) => vi.spyOn(place, "addEventListener"));
  const removed = places.map((place) => vi.spyOn(place, "removeEventListener"));
  const standing = () => {
    const count = (spies: typeof added | typeof removed, type: string) =>
      spies.flatMap((spy) => spy.mock.calls).filter(([name]) => name === type).length;
    const types = new Set(added.flatMap((spy) => spy.mock.calls.map(([name]) => name)));
    return Object.fromEntries([...types].map((type) => [type, count(added, type) - count(removed, type)]));
  };
  render(<Nested />);
  for (let round = 0; round < 10; round++) {
    await user.click(screen.getByText("open outer"));
    expect(standing()).toMatchObject({ keydown: 2 });
    await user.click(screen.getByText("menu"));
    await user.keyboard("{Escape}{Escape}");
  }
  await waitFor(() => expect(screen.queryAllByRole("dialog")).toEqual([]));
  expect(Object.entries(standing()).filter(([, count]) => count > 0)).toEqual([]);
});
