import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { mediaItem } from "#shared/media-item.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { MediaInfoPanel } from "./media-info-panel.tsx";

test.each([
  ["done", "No text in this photo"],
  ["na", "No text in this photo"],
  ["processing", "Your device hasn’t read this photo yet"],
  ["failed", "Couldn’t read the text"],
])(
  "where the device tells no time of reading, its work on the photo says why there is no text: %s",
  async (ocr, words) => {
    const client = { deviceSn: "MVT1", getFileDetail: async () => ({ size: 9, more: { pipeline: { ocr } } }) };
    render(
      <MediaInfoPanel
        client={client as unknown as LocalServerClient}
        item={mediaItem({ path: "/a.jpg", filename: "a.jpg", file_type: 1, size: 9 })!}
        loadImageOcr={async () => ({ found: false })}
        onContextOpened={() => {}}
      />,
    );
    expect(await screen.findByText(words)).toBeTruthy();
  },
);
