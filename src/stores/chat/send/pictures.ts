import { prepareMessageMedia } from "#src/utils/media/prepare-message-media.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { createPrepareSendMedia } from "./media.ts";

export const prepareSendMedia = createPrepareSendMedia({
  uploader: getCurrentLocalServerClient,
  prepareMessageMedia,
});
