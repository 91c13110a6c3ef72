import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { letAnswersRest } from "#test/support/answers-rest.ts";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogTitle,
} from "./alert-dialog.tsx";
import { AnchoredPopover } from "./anchored-popover.tsx";
import { Drawer, DrawerClose, DrawerContent, DrawerTitle } from "./drawer.tsx";
import { Modal } from "./modal.tsx";
import { NonmodalFloater, placementStyle } from "./nonmodal-floater.tsx";
import { followFocus } from "./overlay/focus.ts";
import { PersistentDrawer } from "./persistent-drawer.tsx";

afterEach(cleanup);

const focused = () => document.activeElement?.textContent;

function Popover() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <AnchoredPopover
        open={open}
        onOpenChange={setOpen}
        trigger={
          <button type="button" onClick={() => setOpen(!open)}>
            trigger
          </button>
        }
      >
        <button type="button">first</button>
        <button type="button">last</button>
      </AnchoredPopover>
      <button type="button">elsewhere</button>
    </>
  );
}

test("Tab goes round between a popover and its trigger, and leaves work elsewhere alone", async () => {
  const user = userEvent.setup();
  render(<Popover />);
  await user.click(screen.getByText("trigger"));
  const round = [focused()];
  for (let press = 0; press < 3; press++) {
    await user.tab();
    round.push(focused());
  }
  expect(round).toEqual(["first", "last", "trigger", "first"]);
  screen.getByText("elsewhere").focus();
  expect(fireEvent.keyDown(screen.getByText("elsewhere"), { key: "Tab" })).toBe(true);
  await user.keyboard("{Escape}");
  await waitFor(() => expect(screen.queryByText("first")).toBeNull());
  expect(focused()).toBe("elsewhere");
  await user.click(screen.getByText("trigger"));
  await user.click(screen.getByText("elsewhere"));
  await waitFor(() => expect(screen.queryByText("first")).toBeNull());
});

function FilesDrawer() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        open
      </button>
      <Drawer open={open} onOpenChange={setOpen} direction="right">
        <DrawerContent
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            screen.getByText("close").focus();
          }}
        >
          <DrawerTitle>Files</DrawerTitle>
          <DrawerClose>close</DrawerClose>
        </DrawerContent>
      </Drawer>
    </>
  );
}

test("a drawer can place focus itself, and gives it back to what opened it", async () => {
  const user = userEvent.setup();
  render(<FilesDrawer />);
  await user.click(screen.getByText("open"));
  expect(screen.getByRole("dialog", { name: "Files" })).toBeTruthy();
  expect(focused()).toBe("close");
  await user.keyboard("{Enter}");
  await waitFor(() => expect(focused()).toBe("open"));
  fireEvent.animationEnd(screen.getByRole("dialog", { hidden: true }));
  expect(screen.queryByText("close")).toBeNull();
});

test("a drawer that is pulled away, and whose owner keeps it open, goes back to its place", async () => {
  const onOpenChange = vi.fn();
  render(
    <Drawer open onOpenChange={onOpenChange}>
      <DrawerContent>Files</DrawerContent>
    </Drawer>,
  );
  const drawer = screen.getByRole("dialog");
  const handle = drawer.firstElementChild!;
  handle.setPointerCapture = () => {};
  fireEvent.pointerDown(handle, { clientY: 0 });
  fireEvent.pointerMove(handle, { clientY: 300 });
  const pulled = drawer.style.getPropertyValue("translate");
  fireEvent.pointerUp(handle, { clientY: 300 });
  await waitFor(() => expect(drawer.style.getPropertyValue("translate")).toBe(""));
  expect([pulled, onOpenChange.mock.calls]).toEqual(["0 300px", [[false]]]);
});

test.each([
  ["away", [60, 2], { clientX: 300, clientY: 4 }, 1],
  ["back into the page", [-60, 2], { clientX: 300, clientY: 4 }, 0],
  ["down, to scroll", [2, 60], { clientX: 300, clientY: 60 }, 0],
  ["a little", [12, 0], { clientX: 30, clientY: 0 }, 0],
] as const)("a finger that pulls a side drawer %s closes it or doesn’t", (_, [x, y], end, closes) => {
  const onOpenChange = vi.fn();
  render(
    <Drawer open onOpenChange={onOpenChange} direction="right">
      <DrawerContent>
        <p>text</p>
        <input aria-label="field" />
      </DrawerContent>
    </Drawer>,
  );
  const drawer = screen.getByRole("dialog");
  drawer.setPointerCapture = () => {};
  Object.defineProperty(drawer, "offsetWidth", { value: 400 });
  const pull = (from: HTMLElement, pointerType: string) => {
    const finger = { pointerType, isPrimary: true };
    fireEvent.pointerDown(from, { ...finger, clientX: 0, clientY: 0, timeStamp: 1 });
    fireEvent.pointerMove(from, { ...finger, clientX: x, clientY: y });
    fireEvent.pointerMove(from, { ...finger, ...end });
    fireEvent.pointerUp(from, { ...finger, ...end });
  };
  pull(screen.getByText("text"), "mouse");
  pull(screen.getByLabelText("field"), "touch");
  expect(onOpenChange).not.toHaveBeenCalled();
  pull(screen.getByText("text"), "touch");
  expect(onOpenChange).toHaveBeenCalledTimes(closes);
});

test("a side drawer follows no mouse after a tap, and goes back when a second finger comes", () => {
  render(
    <Drawer open direction="right">
      <DrawerContent>text</DrawerContent>
    </Drawer>,
  );
  const drawer = screen.getByRole("dialog");
  drawer.setPointerCapture = () => {};
  const place = () => drawer.style.getPropertyValue("translate");
  const finger = { pointerType: "touch", isPrimary: true, pointerId: 2 };
  fireEvent.pointerDown(drawer, finger);
  fireEvent.pointerUp(drawer, finger);
  fireEvent.pointerMove(drawer, { pointerType: "mouse", pointerId: 1, clientX: 90 });
  expect(place()).toBe("");
  fireEvent.pointerDown(drawer, finger);
  fireEvent.pointerMove(drawer, { ...finger, clientX: 90 });
  expect(place()).toBe("90px 0");
  fireEvent.pointerDown(drawer, { pointerType: "touch", isPrimary: false, pointerId: 3 });
  expect(place()).toBe("");
});

test("a persistent drawer keeps what was typed into it while it is closed", async () => {
  const user = userEvent.setup();
  const drawer = (open: boolean) => (
    <PersistentDrawer open={open} onOpenChange={() => {}} label="Results">
      <input aria-label="note" />
    </PersistentDrawer>
  );
  const { rerender } = render(drawer(true));
  await user.type(screen.getByLabelText("note"), "half a thought");
  rerender(drawer(false));
  expect(screen.getByLabelText("Results").hasAttribute("inert")).toBe(true);
  rerender(drawer(true));
  expect(screen.getByLabelText<HTMLInputElement>("note").value).toBe("half a thought");
});

test("a floater above a dialog takes none of its keys", async () => {
  const user = userEvent.setup();
  const onClose = vi.fn();
  render(
    <>
      <Modal open onClose={onClose} title="Below" />
      <NonmodalFloater open role="status">
        recording
      </NonmodalFloater>
    </>,
  );
  expect(screen.getByRole("status").textContent).toBe("recording");
  await user.keyboard("{Escape}");
  expect(onClose).toHaveBeenCalledOnce();
});

test.each([
  ["top-left", { left: 16, top: 24 }],
  ["bottom-right", { right: 16, bottom: 24 }],
  ["bottom", { left: "50%", transform: "translateX(-50%)", bottom: 24 }],
  ["center", { inset: 0, display: "grid", placeItems: "center", padding: "24px 16px" }],
] as const)("a floater at %s", (placement, style) => {
  expect(placementStyle(placement, 16, 24)).toEqual(style);
});

test("a question begins with its safe answer, also when what led to it has gone in the same moment", async () => {
  onTestFinished(followFocus());
  function Page() {
    const [isAsked, setAsked] = useState(false);
    if (!isAsked) return <button onClick={() => setAsked(true)}>Delete</button>;
    return (
      <AlertDialog open>
        <AlertDialogContent aria-describedby={undefined}>
          <AlertDialogTitle>Delete it?</AlertDialogTitle>
          <AlertDialogAction>Yes</AlertDialogAction>
          <AlertDialogCancel>No</AlertDialogCancel>
        </AlertDialogContent>
      </AlertDialog>
    );
  }
  render(<Page />);
  await userEvent.click(screen.getByText("Delete"));
  await waitFor(() => expect(focused()).toBe("No"));
});

test("a question that comes by itself takes the keys from the page below, also while its only answer still rests", async () => {
  letAnswersRest(3_600_000);
  const user = userEvent.setup();
  const page = (isAsked: boolean) => (
    <>
      <button type="button">Save</button>
      <AlertDialog open={isAsked}>
        <AlertDialogContent aria-describedby={undefined}>
          <AlertDialogTitle>Sign in again</AlertDialogTitle>
          <AlertDialogAction>Sign in</AlertDialogAction>
        </AlertDialogContent>
      </AlertDialog>
    </>
  );
  const { rerender } = render(page(false));
  await user.click(screen.getByText("Save"));
  rerender(page(true));
  await waitFor(() => expect(focused()).toBe("Sign in"));
  await user.tab();
  expect(focused()).toBe("Sign in");
});
