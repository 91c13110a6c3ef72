import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { reframed, squareOf, wholePicture } from "./crop.ts";
import { loadAvatarCropBlob, loadBoundedImageBlob, MAX_AVATAR_INPUT_BYTES } from "./load-picture.ts";

const file = (bytes: number, name: string, type = "") => new File([new Uint8Array(bytes)], name, { type });

test.each([
  ["a picture at the limit", file(MAX_AVATAR_INPUT_BYTES, "a.png", "image/png"), "ok"],
  ["one byte more", file(MAX_AVATAR_INPUT_BYTES + 1, "a.png", "image/png"), "input-too-large"],
  ["a picture that only its name tells", file(3, "a.jpeg"), "ok"],
  ["a letter", file(3, "a.txt", "text/plain"), "invalid-type"],
  ["a photo of a phone that can't be opened", file(3, "a.HEIC"), "decode-failed"],
])("%s is %s", async (_, source, expected) => {
  const decode = () => Promise.reject(new Error("broken"));
  const outcome = await loadAvatarCropBlob(source, { decode }).then(
    () => "ok",
    (error: { problem: string }) => error.problem,
  );
  expect(outcome).toBe(expected);
});

test("a picture without an end is given up at the limit", async () => {
  let sent = 0;
  const server = createServer((_request, response) => {
    response.writeHead(200, { "content-type": "image/png" });
    const go = () => {
      while (!response.destroyed && response.write(Buffer.alloc(256 * 1024))) sent += 256 * 1024;
    };
    response.on("drain", go);
    go();
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await new Promise((resolve) => void server.once("listening", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/endless.png`;
  await expect(loadBoundedImageBlob(address)).rejects.toMatchObject({ problem: "input-too-large" });
  expect(sent).toBeLessThan(4 * MAX_AVATAR_INPUT_BYTES);
});

test("the square never leaves the picture", () => {
  const picture = { width: 300, height: 200 };
  const begin = wholePicture(picture);
  expect([
    squareOf(begin, picture),
    squareOf(reframed(begin, picture, { x: 5, y: 5 }), picture),
    squareOf(reframed(begin, picture, { x: -5, by: 2 }), picture),
    squareOf(reframed(begin, picture, { by: 0.1 }), picture),
  ]).toEqual([
    { x: 50, y: 0, size: 200 },
    { x: 100, y: 0, size: 200 },
    { x: 0, y: 50, size: 100 },
    { x: 50, y: 0, size: 200 },
  ]);
});
