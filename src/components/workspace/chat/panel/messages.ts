export { AboveComposer } from "./above-composer.tsx";
export { ConversationView } from "./conversation-view.tsx";
export { FirstMessage } from "./first-message.tsx";
export { LeavingMessages } from "./leaving-messages.tsx";
