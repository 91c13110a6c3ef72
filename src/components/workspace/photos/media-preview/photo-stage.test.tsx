import { fireEvent, render } from "@testing-library/react";
import { expect, test } from "vitest";
import { mediaItem } from "#shared/media-item.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { FITTED, PhotoStage, type PhotoView } from "./photo-stage.tsx";

/** A picture of 400 by 300 pixels in a view of 800 by 600. */
async function shown(view: PhotoView) {
  const { client } = await clientForTest();
  const measures = { width: 400, height: 300 };
  const item = mediaItem({ path: "/a.jpg", filename: "a.jpg", file_type: 1, size: 9, extensions: measures })!;
  const room = { width: 800, height: 600 };
  const { container } = render(
    <PhotoStage
      client={client}
      item={item}
      room={room}
      view={view}
      onView={() => {}}
      onSize={() => {}}
      onStep={() => {}}
    >
      {() => null}
    </PhotoStage>,
  );
  return container.querySelector<HTMLElement>("[data-photo-stage] > div")!;
}

test("a picture that was moved to its edge stays at it when it is made smaller", async () => {
  // As far as it went at three times its size.
  const picture = await shown({ scale: 2, x: 800, y: -600, rotation: 0 });
  expect(picture.style.transform).toContain("translate(400px, -300px)");
});

test("a picture that was taken upright has the form in which it is seen, whatever its list says", async () => {
  const picture = await shown(FITTED);
  expect(picture.style.width).toBe("800px");
  const small = picture.querySelector("img")!;
  Object.defineProperties(small, { naturalWidth: { value: 188 }, naturalHeight: { value: 250 } });
  fireEvent.load(small);
  expect([picture.style.width, picture.style.height]).toEqual(["450px", "600px"]);
});
