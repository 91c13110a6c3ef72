/** What the first screen of the workspace does without: all that sends or draws messages, and what stands around a chat. */
export { ModelTierSlider } from "./chat/composer/pickers/tier-slider.tsx";
export { PendingAttachments } from "./chat/composer/uploads/pending-attachments.tsx";
export { AboveComposer } from "./chat/panel/above-composer.tsx";
export { ConversationView } from "./chat/panel/conversation-view.tsx";
export { FirstMessage } from "./chat/panel/first-message.tsx";
export { LeavingMessages } from "./chat/panel/leaving-messages.tsx";
export { passSendGate } from "./chat/panel/send-gate.ts";
export { BesideChat } from "./chat/surface/beside-chat.tsx";
export { DesktopChatHeader } from "./chat/surface/desktop-chat-header.tsx";
export { MobileChatHeader } from "./chat/surface/mobile-header.tsx";
export { AgentSessions } from "./context-library/import/agent-sessions.tsx";
export { LibraryDrop } from "./context-library/chat/library-drop.tsx";
export { ContextLibraryPrefetch } from "./context-library/prefetch.ts";
export { FileQuestions } from "./content/questions/file-questions.tsx";
export { ConversationSearchShortcut } from "./layout/feed/conversation-search-shortcut.tsx";
export { RailSearch } from "./layout/feed/rail-search.tsx";
export { ShownConversationInView } from "./layout/feed/shown-conversation-in-view.tsx";
export { RailTransfers, TaskCenterButton } from "./notification-task-center/rail-transfers.tsx";
