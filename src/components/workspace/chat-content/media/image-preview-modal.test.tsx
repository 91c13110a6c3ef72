import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { ImagePreviewModal } from "./image-preview-modal.tsx";

test("the arrow keys go through the pictures as soon as they are open, and stop at both ends", () => {
  render(<ImagePreviewModal open images={["/a.png", "/b.png", "/c.png"]} initialIndex={1} onClose={() => {}} />);
  const dialog = screen.getByRole("dialog");
  const shownAfter = (key: string) => {
    fireEvent.keyDown(dialog, { key });
    return dialog.querySelector("img")?.getAttribute("src");
  };
  const keys = ["ArrowRight", "ArrowRight", "ArrowLeft", "ArrowLeft", "ArrowLeft"];
  expect(keys.map(shownAfter)).toEqual(["/c.png", "/c.png", "/b.png", "/a.png", "/a.png"]);
});
