/** What stands around a conversation. A new chat does without it. */
export { BesideChat } from "./beside-chat.tsx";
export { DesktopChatHeader } from "./desktop-chat-header.tsx";
export { MobileChatHeader } from "./mobile-header.tsx";
