import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { uploadPhotoFiles } from "./photo-uploads.ts";

test("a picture is on the device once, and counts as there, when only the answer got lost", async () => {
  const { client, device, files } = await clientForTest();
  const phases: string[] = [];
  device.fail("POST /api/v1/file/upload", "lost-answer");
  await uploadPhotoFiles(client, {
    files: [new File([new Uint8Array([0xff, 0xd8, 0xff, 0xe0])], "sea.jpg", { type: "image/jpeg" })],
    signal: new AbortController().signal,
    onRow: (_, { phase, pick }) => phases.push(pick ? `${phase} ${pick.path}` : phase),
    cancel: () => {},
    again: () => {},
  });
  const [, done = ""] = phases;
  expect(phases).toEqual(["uploading", expect.stringMatching(/^done .*\/Photos\/sea\.jpg$/)]);
  expect(await readdir(join(files, done.slice("done ".length), ".."))).toEqual(["sea.jpg"]);
});
