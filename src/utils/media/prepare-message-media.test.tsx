import { expect, test } from "vitest";
import { type MediaUploader, prepareMessageMedia } from "./prepare-message-media.ts";

const MEBIBYTE = 1024 * 1024;
/** Its thumbnails are of the type that the path names, and drawings have none. */
const uploader: MediaUploader = {
  getViewUrl: (path) => `data:image/svg+xml,whole${path}`,
  getThumbnailUrl: (path, size) => `data:${path.split(":")[1] ?? "image/png"},${size}`,
};
const picture = (name: string, more: object = {}) => ({ type: "image", name, path: `/${name}`, ...more });
const encoded = (type: string, text: string) => ({ uri: `data:${type};base64,${btoa(text)}`, mime: type });
const small = encoded("image/png", "1440");

test.each([
  [
    "a failed picture leaves its place to the next one",
    [
      picture("huge.png", { size: 20.5 * MEBIBYTE }),
      ...["a", "b", "c", "d", "e"].map((name) => picture(name)),
      { type: "file", name: "x.pdf" },
    ],
    [small, small, small, small],
    { "huge.png": "This picture is 20.5 MB. The limit is 20 MB.", e: "Only 4 pictures fit into one message." },
  ],
  [
    "drawings go whole, and types by their usual name",
    [picture("PLAN.SVG"), picture("x:image/jpg"), picture("x:text/html"), { type: "image", name: "nowhere" }],
    [encoded("image/svg+xml", "whole/PLAN.SVG"), encoded("image/jpeg", "1440")],
    { "x:text/html": "x:text/html: invalid thumbnail content type", nowhere: "nowhere: no path" },
  ],
])("%s", async (_name, files, media, problems) => {
  const result = await prepareMessageMedia(files, { uploader });
  const told = Object.fromEntries(result.errors.map(({ attachment, message }) => [attachment.name, message]));
  expect({ media: result.media, told }).toEqual({ media, told: problems });
});
