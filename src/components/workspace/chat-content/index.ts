/** What other screens use of the conversation's content. It knows no conversation. */
export { ChatCard, ChatCardActions, RecommendationDismissButton } from "./card/chat-card.tsx";
export { LongText } from "./long-text.tsx";
export { CodeText, MAX_COLOURED_CHARS } from "./markdown/code-text.tsx";
export { definitionsIn } from "./markdown/definitions.ts";
export { MarkdownContent } from "./markdown/markdown-content.tsx";
export { drawSome, NearView } from "./markdown/near-view.tsx";
export { SoftRevealText } from "./markdown/soft-reveal.tsx";
export { ProducedLinksContext } from "./markdown/surroundings.ts";
export { usePreviewUnavailableNotice } from "./media/use-preview-unavailable-notice.tsx";
export { ProducedFiles, ProducedFilesList } from "./produced-files/produced-files-list.tsx";
