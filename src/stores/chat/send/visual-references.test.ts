import { expect, test } from "vitest";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { cameraReferenceOf, isCameraVisualReferenceRequest } from "./visual-references.ts";

const picture = { type: "image", name: "Mia.jpg", path: "/photos/Mia.jpg" } as MessageAttachment;
const media = [{ uri: "data:image/png;base64,AA", mime: "image/png" }];
const watched = { kind: "object", label: "Mia.jpg", uri: media[0]!.uri, mimeType: "image/png" };

test.each([
  [true, "Tell me when the camera sees this cat"],
  [true, "Sag mir, wenn die Kamera diese Katze sieht"],
  [true, "Avísame cuando la cámara vea a este gato"],
  [true, "Dis-moi quand la caméra voit ce chat"],
  [true, "Dimmi quando la telecamera vede questo gatto"],
  [true, "カメラにこの猫が映ったら教えて"],
  [true, "카메라에 이 고양이가 보이면 알려 줘"],
  [true, "摄像头看到这只猫就告诉我"],
  [true, "攝影機看到這隻貓就告訴我"],
  [false, "Which camera should I buy? Find me three."],
  [false, "Welche Kamera soll ich kaufen? Finde drei."],
])("whether a camera is to look for something (%s): %s", (isMeant, text) =>
  expect(isCameraVisualReferenceRequest(text)).toBe(isMeant),
);

test.each([
  ["goes to the camera in full", "Tell me when the camera sees her", [picture], watched],
  ["is only there to be talked about", "Who is this?", [picture], undefined],
  ["can't be told from another one", "Tell me when the camera sees her", [picture, picture], undefined],
])("a picture %s", async (_, content, attachments, reference) => {
  const message = { id: "m", role: "user", content, createdAt: "", attachments } as const;
  expect(await cameraReferenceOf({ ...message, attachments }, media)).toEqual(reference);
});
