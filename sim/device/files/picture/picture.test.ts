import { inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { pngOf } from "./png.ts";
import { smallJpeg } from "./small-jpeg.ts";

/** 64 by 32 pixels, red on the left and blue on the right. */
const photo = Buffer.from(
  "/9j/4AAQSkZJRgABAQAAAQABAAD/4gHYSUNDX1BST0ZJTEUAAQEAAAHIAAAAAAQwAABtbnRyUkdCIFhZWiAH4AABAAEAAAAAAABhY3NwAAAAAA" +
    "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAQAA9tYAAQAAAADTLQAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA" +
    "AAAAAAlkZXNjAAAA8AAAACRyWFlaAAABFAAAABRnWFlaAAABKAAAABRiWFlaAAABPAAAABR3dHB0AAABUAAAABRyVFJDAAABZAAAAChnVFJDAA" +
    "ABZAAAAChiVFJDAAABZAAAAChjcHJ0AAABjAAAADxtbHVjAAAAAAAAAAEAAAAMZW5VUwAAAAgAAAAcAHMAUgBHAEJYWVogAAAAAAAAb6IAADj1" +
    "AAADkFhZWiAAAAAAAABimQAAt4UAABjaWFlaIAAAAAAAACSgAAAPhAAAts9YWVogAAAAAAAA9tYAAQAAAADTLXBhcmEAAAAAAAQAAAACZmYAAP" +
    "KnAAANWQAAE9AAAApbAAAAAAAAAABtbHVjAAAAAAAAAAEAAAAMZW5VUwAAACAAAAAcAEcAbwBvAGcAbABlACAASQBuAGMALgAgADIAMAAxADb/" +
    "2wBDAAMCAgMCAgMDAwMEAwMEBQgFBQQEBQoHBwYIDAoMDAsKCwsNDhIQDQ4RDgsLEBYQERMUFRUVDA8XGBYUGBIUFRT/2wBDAQMEBAUEBQkFBQ" +
    "kUDQsNFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBQUFBT/wAARCAAgAEADASIAAhEBAxEB/8QAFgABAQEA" +
    "AAAAAAAAAAAAAAAAAAYH/8QAFBABAAAAAAAAAAAAAAAAAAAAAP/EABcBAQEBAQAAAAAAAAAAAAAAAAAJBwj/xAAUEQEAAAAAAAAAAAAAAAAAAA" +
    "AA/9oADAMBAAIRAxEAPwDFwGVOwwAEUAoanuAAtQE8lCAAEUAoanuAA//Z",
  "base64",
);

/** The same, as a camera stores it that was held upright. */
function heldUpright(jpeg: Buffer): Buffer {
  const exif = Buffer.from("ffe1002245786966000049492a0008000000010012010300010000000600000000000000", "hex");
  return Buffer.concat([jpeg.subarray(0, 2), exif, jpeg.subarray(2)]);
}

test("a photo becomes an eighth or a quarter as large, and stands as it was seen", async () => {
  const rows = async (jpeg: Buffer, longestSide: number) => {
    const small = await smallJpeg(jpeg, longestSide);
    if (!small) return undefined;
    const { width, height, rgb } = small;
    const colourAt = (_: unknown, at: number) => ((rgb[at * 3] ?? 0) > (rgb[at * 3 + 2] ?? 0) ? "r" : "b");
    const signs = Array.from({ length: width * height }, colourAt).join("");
    return signs.match(new RegExp(`.{${width}}`, "g"));
  };
  expect(await rows(photo, 8)).toEqual(Array(4).fill("rrrrbbbb"));
  expect(await rows(photo, 16)).toEqual(Array(8).fill("rrrrrrrrbbbbbbbb"));
  expect(await rows(heldUpright(photo), 8)).toEqual([...Array(4).fill("rrrr"), ...Array(4).fill("bbbb")]);
  expect(await rows(Buffer.from("GIF89a, or whatever"), 8)).toBeUndefined();

  const [red = 0, green = 0, blue = 0] = (await smallJpeg(photo, 8))?.rgb ?? [];
  expect([red, green, blue].map((value) => Math.round(value / 16))).toEqual([12, 3, 2]);
});

test("a picture travels as PNG", () => {
  const png = pngOf({ width: 2, height: 1, rgb: Buffer.from([10, 20, 30, 11, 20, 29]) });
  const data = png.indexOf("IDAT");
  expect([...inflateSync(png.subarray(data + 4))]).toEqual([1, 10, 20, 30, 1, 0, 255]);
});
