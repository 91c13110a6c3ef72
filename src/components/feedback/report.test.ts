import { expect, test } from "vitest";
import { ReportSender } from "./report.ts";

test("files that are chosen right after each other keep the limits of a report", async () => {
  const sender = new ReportSender();
  const film = new File([new Uint8Array([0x1a, 0x45, 0xdf, 0xa3])], "film.webm");
  const picture = new File([new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])], "picture.png");
  const added = [film, picture].map((file) => sender.add([file]));
  expect(sender.store.getState().isReading).toBe(true);
  await Promise.all(added);
  expect(sender.store.getState()).toMatchObject({
    files: [{ file: film }],
    refused: [{ name: "picture.png", code: "videoThenImage" }],
    isReading: false,
  });
});
