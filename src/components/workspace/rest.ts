/** What the first screen of the workspace does without: all that sends or draws messages, and what stands around a chat. */
export { AgentSettings } from "./agent-config/agent-settings.tsx";
export { ModelCatalogStatus } from "./chat/composer/pickers/model-catalog-status.tsx";
export { ModelTierSlider } from "./chat/composer/pickers/tier-slider.tsx";
export { PendingAttachments } from "./chat/composer/uploads/pending-attachments.tsx";
export { AboveComposer } from "./chat/panel/above-composer.tsx";
export { DistantAnswers } from "./chat/panel/distant-answers.tsx";
export { DeletedChat } from "./chat/panel/deleted-chat.tsx";
export { FirstMessage } from "./chat/panel/first-message.tsx";
export { acquireChatUxSessionLease } from "./chat/panel/lease.ts";
export { LeavingMessages } from "./chat/panel/leaving-messages.tsx";
export { PanelConversation } from "./chat/panel/panel-conversation.tsx";
export { passSendGate } from "./chat/panel/send-gate.ts";
export { BesideChat } from "./chat/surface/beside-chat.tsx";
export { DesktopChatHeader, NewChatHeader } from "./chat/surface/desktop-chat-header.tsx";
export { MobileChatHeader } from "./chat/surface/mobile-header.tsx";
export {
  AgentSessions,
  ContextLibraryPrefetch,
  ExplorerUploads,
  LibraryDrop,
} from "#src/components/workspace/files/index.ts";
export { ForgottenAccounts } from "./connectors/forgotten-accounts.tsx";
export { BrowserHostRuntimeProvider } from "./right-workspace/browser/host/runtime-provider.tsx";
export { OfficeWarmUp } from "./community/agent-office/office-warm-up.ts";
export { UnsentOffices } from "./community/agent-office/layouts/unsent-offices.ts";
export { AppPlatformPendingHost } from "./generated-app/platform-actions/pending-host.tsx";
export { CloudConsent } from "#src/components/privacy/cloud-consent.tsx";
export { BegunRemovals } from "#src/components/profile/devices/begun-removals.ts";
export { DeviceNameSync } from "#src/components/profile/devices/device-name-sync.ts";
export { FirmwareOffers } from "#src/components/profile/devices/firmware/firmware-offers.tsx";
export { CameraRecordingBanner } from "./camera/recording-banner.tsx";
export { OrderWatch } from "#src/components/profile/credits/order-watch.ts";
export { OwedSessions } from "#src/components/profile/account/owed-sessions.ts";
export { FeedbackHost } from "#src/components/feedback/feedback-host.tsx";
export { FirstTalk } from "./layout/gate/first-talk.ts";
export { CloudNotificationBridge } from "#src/components/cloud-host/notices.tsx";
export { FileQuestions } from "#src/components/workspace/file-questions/file-questions.tsx";
export { LaterHandoffs } from "./layout/handoffs/later-handoffs.ts";
export { WaysBack } from "./layout/handoffs/ways-back.ts";
export { ConversationSearchShortcut } from "./layout/feed/conversation-search-shortcut.tsx";
export { RailSearch } from "./layout/feed/rail-search.tsx";
export { ShownConversationInView } from "./layout/feed/shown-conversation-in-view.tsx";
export { NoticeBell } from "./notices/notice-bell.tsx";
export { RailWaiting } from "./notices/rail-waiting.tsx";
export { NoticeLinks } from "./notices/notice-links.ts";
export { RailTransfers, TaskCenter, TaskCenterButton } from "./notification-task-center/rail-transfers.tsx";
export { CreditsFigure } from "#src/components/profile/credits/credits-figure.tsx";
