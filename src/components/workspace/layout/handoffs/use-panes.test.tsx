import { cleanup, fireEvent, render } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { usePanes } from "./use-panes.ts";

afterEach(cleanup);

const Window = () => {
  usePanes();
  return (
    <>
      <aside>
        <button aria-label="Chats" />
        <button aria-label="Files" />
      </aside>
      <main>
        <button aria-label="Sort" />
        <div data-focus-home="[role=grid]">
          <div role="grid" aria-label="List" tabIndex={0} />
        </div>
        <aside>
          <input aria-label="Message" />
        </aside>
        <aside hidden>
          <button aria-label="Nobody sees it" />
        </aside>
      </main>
    </>
  );
};

test("F6 leads from part to part, to where one chooses or writes, and back to where one was", () => {
  const { getByLabelText } = render(<Window />);
  const press = (shiftKey = false) => {
    fireEvent.keyDown(document.activeElement ?? document.body, { key: "F6", shiftKey });
    return document.activeElement?.getAttribute("aria-label");
  };
  getByLabelText("Files").focus();
  expect([press(), press(), press()]).toEqual(["List", "Message", "Files"]);
  expect([press(true), press(true)]).toEqual(["Message", "List"]);
  getByLabelText("Sort").focus();
  expect([press(), press(true)]).toEqual(["Message", "Sort"]);
});
