import type { MessageAttachment } from "#src/stores/chat/timeline/records.ts";

type FileTarget = { path: string; name: string; fileType: 1 | 2 };

/** A file of the device as a message takes it along. */
export const toContextAttachment = (
  { path, name, fileType }: FileTarget,
  thumbnailOf: (path: string) => string,
): MessageAttachment => ({ type: fileType === 1 ? "image" : "video", name, path, url: thumbnailOf(path) });

export { discardComposerAttachments } from "./composer/uploads/discard.ts";
export { hasUploadingComposerAttachments } from "./composer/uploads/uploads.ts";
export { offerLandingPrompt } from "./panel/landing/landing-prompt.ts";
export { PrivateAgentPathProvider } from "./private-agent-path.tsx";
