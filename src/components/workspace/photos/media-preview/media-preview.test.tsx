import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { mediaItem } from "#shared/media-item.ts";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { clientForTest } from "#test/support/device-client.ts";
import { MediaPreview } from "./media-preview.tsx";
import { listSequence } from "./media-sequence.ts";

test("a key marks the picture in view, also while the capitals are locked, and no sound between pictures", async () => {
  const { client } = await clientForTest();
  const items = ["talk.mp3", "a.jpg"].map((filename, at) =>
    mediaItem({ path: `/${filename}`, filename, file_type: at ? 1 : 3, size: 9 })!,
  );
  const set = vi.fn(async () => {});
  render(
    <KitProvider>
      <MediaPreview
        client={client}
        sequence={listSequence(items)}
        initialPlace={0}
        favorites={{ isFavorite: () => false, set }}
        onClose={() => {}}
        closing={null}
      />
    </KitProvider>,
  );
  fireEvent.keyDown(await screen.findByRole("region", { name: "talk.mp3" }), { key: "f" });
  fireEvent.keyDown(screen.getByRole("region", { name: "talk.mp3" }), { key: "ArrowRight" });
  fireEvent.keyDown(await screen.findByRole("region", { name: "a.jpg" }), { key: "F" });
  expect(set.mock.calls).toEqual([[items[1], true]]);
});
