import { expect, test } from "vitest";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { cameraReferenceOf } from "./visual-references.ts";

const picture = { type: "image", name: "Mia.jpg", path: "/photos/Mia.jpg" } as MessageAttachment;
const media = [{ uri: "data:image/png;base64,AA", mime: "image/png" }];
const watched = { kind: "object", label: "Mia.jpg", uri: media[0]!.uri, mimeType: "image/png" };

test.each([
  ["goes to the camera in full", "Tell me when the camera sees her", [picture], watched],
  ["is only there to be talked about", "Who is this?", [picture], undefined],
  ["can't be told from another one", "Tell me when the camera sees her", [picture, picture], undefined],
])("a picture %s", async (_, content, attachments, reference) => {
  const message = { id: "m", role: "user", content, createdAt: "", attachments } as const;
  expect(await cameraReferenceOf({ ...message, attachments }, media)).toEqual(reference);
});
