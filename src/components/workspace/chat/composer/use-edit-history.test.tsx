import { fireEvent, render, screen } from "@testing-library/react";
import { useRef, useState } from "react";
import { expect, test } from "vitest";
import { useEditHistory } from "./use-edit-history.ts";

function Field() {
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useState("one two");
  const onEdited = useEditHistory(field, 0, text, setText);
  return <textarea ref={field} onChange={({ nativeEvent }) => onEdited(nativeEvent)} />;
}

test("a word that was dragged to another place is back at once; one that came from elsewhere is gone", () => {
  render(<Field />);
  const box = screen.getByRole<HTMLTextAreaElement>("textbox");
  const edit = (inputType: string, value: string) => fireEvent.input(box, { inputType, target: { value } });
  const undo = () => {
    fireEvent.keyDown(box, { keyCode: 90, ctrlKey: true });
    return box.value;
  };
  edit("deleteByDrag", " two");
  edit("insertFromDrop", " twoone");
  edit("insertFromDrop", " twoone more");
  expect([undo(), undo()]).toEqual([" twoone", "one two"]);
});
