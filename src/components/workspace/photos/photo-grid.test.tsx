import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { onTestFinished, test } from "vitest";
import { mediaItem } from "#shared/media-item.ts";
import { listSource } from "#src/stores/photos/media-timeline.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { PhotoGrid } from "./photo-grid.tsx";

test("a picture that another window has deleted isn't chosen any more, and those beside it are", async () => {
  const { client } = await clientForTest();
  const pictures = ["/a.jpg", "/b.jpg", "/c.jpg"].map((path) => ({ path, filename: path, file_type: 1, size: 9 }));
  const source = listSource(pictures.flatMap((picture) => mediaItem(picture) ?? []));
  onTestFinished(cleanup);
  render(
    <PhotoGrid client={client} source={source} listKey="all" mode="day" tileSize={100} onChanged={() => undefined} />,
  );
  fireEvent.keyDown(screen.getByRole("group", { name: "Photos" }), { key: "a", ctrlKey: true });
  await screen.findByText("3 selected");
  const otherWindow = new BroadcastChannel("morvane_media_preview");
  onTestFinished(() => otherWindow.close());
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
  otherWindow.postMessage({ type: "deleted", deviceSn: client.deviceSn, path: "/b.jpg" });
  await screen.findByText("2 selected");
});
