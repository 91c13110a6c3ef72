import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { VideoPreview } from "./player-previews.tsx";

afterEach(cleanup);

test.each([
  ["known to its list", "u1", false],
  ["known to the device only", undefined, false],
  ["also when only its sound can be heard", "u1", true],
])(
  "a film that the browser can't play comes as the device's stream, %s; else it is offered as a download",
  async (_, uniKey, hasSound) => {
    const before = globalThis.MediaError;
    globalThis.MediaError = { MEDIA_ERR_NETWORK: 2 } as typeof MediaError;
    onTestFinished(() => void (globalThis.MediaError = before));
    const { client, files } = await clientForTest();
    await writeFile(join(files, "a.mov"), "film");
    const { container } = render(<VideoPreview client={client} path="/a.mov" filename="a.mov" uniKey={uniKey} />);
    const player = () => container.querySelector("video");
    const fail = () => {
      const film = player()!;
      Object.defineProperty(film, "error", { value: { code: 4 }, configurable: true });
      fireEvent.error(film);
    };
    await waitFor(() => expect(player()?.src).toContain("/file/view?"));
    if (hasSound) {
      Object.defineProperty(player()!, "videoWidth", { value: 0 });
      fireEvent.loadedData(player()!);
    } else fail();
    await waitFor(() => expect(player()?.src).toMatch(/\/file\/play\/hls\?uni_key=\w/));
    if (uniKey) expect(player()?.src).toContain(`uni_key=${uniKey}`);
    fail();
    await screen.findByText("This kind of file can’t be shown here");
  },
);
