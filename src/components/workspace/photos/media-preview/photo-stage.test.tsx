import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { mediaItem } from "#shared/media-item.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { PhotoStage } from "./photo-stage.tsx";

test("a picture that was moved to its edge stays at it when it is made smaller", async () => {
  const { client } = await clientForTest();
  const measures = { width: 400, height: 300 };
  const item = mediaItem({ path: "/a.jpg", filename: "a.jpg", file_type: 1, size: 9, extensions: measures })!;
  const { container } = render(
    <PhotoStage
      client={client}
      item={item}
      room={{ width: 800, height: 600 }}
      // As far as it went at three times its size.
      view={{ scale: 2, x: 800, y: -600, rotation: 0 }}
      onView={() => {}}
      onSize={() => {}}
      onStep={() => {}}
    >
      {() => null}
    </PhotoStage>,
  );
  const picture = container.querySelector<HTMLElement>("[data-photo-stage] > div");
  expect(picture?.style.transform).toContain("translate(400px, -300px)");
});
