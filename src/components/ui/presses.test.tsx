import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { type ReactNode, useState } from "react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { Button } from "./button.tsx";
import { DataUnavailableState } from "./empty.tsx";
import { endingKey } from "./ending-key.ts";
import { IconTooltipButton } from "./icon-tooltip.tsx";
import { keepDoubleClick } from "./overlay/keep-double-click.ts";
import { keepFocus } from "./overlay/keep-focus.ts";
import { PlainButton } from "./plain-button.tsx";
import { SentenceButton } from "./sentence-button.tsx";

afterEach(cleanup);

type Press = { isOff: boolean; onClick: () => void; children: ReactNode };

test.each([
  ["a button", ({ isOff, ...rest }: Press) => <Button disabled={isOff} {...rest} />],
  ["an icon button", ({ isOff, ...rest }: Press) => <Button size="icon" aria-label="x" disabled={isOff} {...rest} />],
  ["a bare icon button", ({ isOff, ...rest }: Press) => <IconTooltipButton label="x" disabled={isOff} {...rest} />],
  ["a button with looks of its own", ({ isOff, ...rest }: Press) => <PlainButton disabled={isOff} {...rest} />],
])("%s that its press disables keeps the focus, and takes no further press", async (_, Pressed) => {
  const user = userEvent.setup();
  const onPress = vi.fn();
  let free = () => {};
  function Row() {
    const [isOff, setOff] = useState(false);
    free = () => setOff(false);
    const press = () => {
      onPress();
      setOff(true);
    };
    return (
      <>
        <Pressed isOff={isOff} onClick={press}>
          Install
        </Pressed>
        <Button disabled={isOff}>Neighbour</Button>
      </>
    );
  }
  render(<Row />);
  const install = screen.getByText("Install");
  install.focus();
  await user.keyboard("{Enter}{Enter}");
  expect([onPress.mock.calls.length, document.activeElement, install.getAttribute("aria-disabled")]).toEqual([
    1,
    install,
    "true",
  ]);
  expect(screen.getByText<HTMLButtonElement>("Neighbour").disabled).toBe(true);
  act(free);
  await user.keyboard("{Enter}");
  expect([onPress.mock.calls.length, document.activeElement]).toEqual([2, install]);
  act(() => install.blur());
  expect(screen.getByText<HTMLButtonElement>("Install").disabled).toBe(true);
});

test.each([
  ["that ends there", endingKey, () => () => {}],
  ["that goes on", ({ key }: { key: string }) => key === "Enter", keepFocus],
])("a key %s closes a field without pressing what has the focus after it", async (_, isEnding, keep) => {
  onTestFinished(keep());
  const user = userEvent.setup();
  const onPress = vi.fn();
  function Title() {
    const [isOpen, setOpen] = useState(true);
    const end = () => {
      setOpen(false);
      screen.getByText("next").focus();
    };
    return (
      <>
        <button onClick={onPress}>next</button>
        {isOpen && <input onKeyDown={(event) => isEnding(event) && end()} />}
      </>
    );
  }
  render(<Title />);
  screen.getByRole("textbox").focus();
  await user.keyboard("{Enter}");
  expect([onPress.mock.calls.length, document.activeElement?.textContent]).toEqual([0, "next"]);
  await user.keyboard("{Enter}");
  expect(onPress).toHaveBeenCalledOnce();
});

test("a second press in haste isn't meant for the button to which the focus has moved on", () => {
  onTestFinished(keepDoubleClick());
  render(
    <>
      <button>Install</button>
      <button>Remove</button>
      <SentenceButton onPress={() => {}}>Terms</SentenceButton>
      <input />
    </>,
  );
  const press = (target: Element, key = "Enter") => fireEvent.keyDown(target, { key });
  const [install, remove] = [screen.getByText("Install"), screen.getByText("Remove")];
  expect([press(install), press(install), press(remove), press(remove, " ")]).toEqual([true, true, false, false]);
  // Somebody who has gone there means it, and what is typed is never lost.
  expect([press(install), press(install, "Tab"), press(remove), press(screen.getByRole("textbox"), " ")]).toEqual([
    true,
    true,
    true,
    true,
  ]);
  // Nor does what a word of a sentence has opened take the press.
  press(screen.getByText("Terms"));
  expect(press(remove)).toBe(false);
});

test("while another try is under way its button says so, and a second press begins no other", async () => {
  const user = userEvent.setup();
  const tries: (() => void)[] = [];
  const onAction = () => new Promise<void>((resolve) => void tries.push(resolve));
  render(<DataUnavailableState availability="failed" onAction={onAction} />);
  const button = screen.getByRole("button", { name: "Try again" });
  await user.click(button);
  await user.click(button);
  expect([tries.length, button.ariaBusy ?? button.getAttribute("aria-busy")]).toEqual([1, "true"]);
  await act(async () => tries[0]?.());
  await user.click(button);
  expect(tries.length).toBe(2);
});
