export { toContextAttachment } from "#src/stores/context-chat/attachments.ts";
export { discardComposerAttachments } from "./composer/uploads/discard.ts";
export { hasUploadingComposerAttachments } from "./composer/uploads/uploads.ts";
export { offerLandingPrompt } from "./panel/landing/landing-prompt.ts";
export { PrivateAgentPathProvider } from "./private-agent-path.tsx";
