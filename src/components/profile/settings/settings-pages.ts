import {
  CircleUserRound,
  Coins,
  Server,
  LifeBuoy,
  type LucideIcon,
  MessagesSquare,
  NotebookText,
  Plug,
  Shield,
  SlidersHorizontal,
} from "lucide-react";
import { type ComponentType, createElement } from "react";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { desktop } from "#src/utils/desktop.ts";
import type { ParentSection, SettingsSection } from "#src/utils/settings/sections.ts";

type SettingsPage = ComponentType & { load?: () => Promise<unknown> };

const page = (load: () => Promise<ComponentType>) =>
  laterComponent(load, createElement(SkeletonText, { className: "pt-3" }));

/** In a browser these say that only the application has them. */
const inApplication = (load: () => Promise<ComponentType>) =>
  page(desktop() ? load : async () => (await import("./only-in-application.tsx")).OnlyInApplication);

/** What has no page here: the memory only where this computer can keep one, the others as part of another page. */
type Elsewhere = "notifications" | `memory${string}`;

/**
 * The page of each section, loaded when it opens. A feature adds its pages here, one line each; the sidebar shows a
 * section as soon as it has one. Titles and ways back stand in `#src/utils/settings/sections.ts`.
 */
export const settingsPages: Partial<Record<SettingsSection, SettingsPage>> = {
  "device-storage-category": page(
    async () => (await import("../devices/storage/category-page.tsx")).StorageCategoryPage,
  ),
  account: page(async () => (await import("../account/account-page.tsx")).AccountPage),
  "account-name": page(async () => (await import("../account/name-page.tsx")).AccountNamePage),
  "account-identifier": page(async () => (await import("../account/identifier-page.tsx")).AccountIdentifierPage),
  "account-deregister": page(async () => (await import("../account/deregister-page.tsx")).AccountDeregisterPage),
  password: page(async () => (await import("../account/password-page.tsx")).PasswordPage),
  "account-security": page(async () => (await import("../account/security-page.tsx")).SecurityCenterPage),
  "login-devices": page(async () => (await import("../account/sign-ins/login-devices-page.tsx")).LoginDevicesPage),
  "login-history": page(async () => (await import("../account/sign-ins/login-history-page.tsx")).LoginHistoryPage),
  "two-factor": page(async () => (await import("../account/second-factor/two-factor-page.tsx")).TwoFactorPage),
  "recovery-email": page(async () => (await import("../account/recovery-email-page.tsx")).RecoveryEmailPage),
  devices: page(async () => (await import("../devices/devices-page.tsx")).DevicesPage),
  "connect-device": page(async () => (await import("../devices/connect-device-page.tsx")).ConnectDevicePage),
  device: page(async () => (await import("../devices/device-page.tsx")).DevicePage),
  "device-firmware": page(async () => (await import("../devices/firmware/firmware-page.tsx")).FirmwarePage),
  "device-ai-models": page(async () => (await import("../devices/packages/ai-models-page.tsx")).AIModelsPage),
  "device-components": page(async () => (await import("../devices/packages/components-page.tsx")).ComponentsPage),
  "device-snapshot": page(async () => (await import("../devices/snapshot-page.tsx")).DeviceSnapshotPage),
  "device-storage": page(async () => (await import("../devices/storage/storage-page.tsx")).DeviceStoragePage),
  "device-runtime": page(async () => (await import("../devices/runtime/runtime-page.tsx")).DeviceRuntimePage),
  "device-connection": page(async () => (await import("../devices/connection-page.tsx")).DeviceConnectionPage),
  "device-timezone": page(async () => (await import("../devices/clock/timezone-page.tsx")).DeviceTimezonePage),
  "device-ambient-light": page(async () => (await import("../devices/light-page.tsx")).DeviceLightPage),
  "device-remote-assistance": page(
    async () => (await import("../devices/remote-help/remote-help-page.tsx")).DeviceRemoteAssistancePage,
  ),
  "device-name": page(async () => (await import("../devices/name-page.tsx")).DeviceNamePage),
  credits: page(async () => (await import("../credits/credits-page.tsx")).CreditsPage),
  connectors: page(async () => (await import("../connectors/connectors-page.tsx")).ConnectorsPage),
  im: page(async () => {
    const { IMSettingsPage, preloadIMSettings } = await import("../connectors/im-settings-page.tsx");
    preloadIMSettings();
    return IMSettingsPage;
  }),
  ...((desktop()?.portableMemory || !desktop()) && {
    memory: inApplication(async () => (await import("../devices/memory/memory-page.tsx")).MemoryPage),
    "memory-apps": inApplication(
      async () => (await import("../devices/memory/exclusions/apps-page.tsx")).ExcludedAppsPage,
    ),
    "memory-titles": inApplication(
      async () => (await import("../devices/memory/exclusions/titles-page.tsx")).ExcludedTitlesPage,
    ),
    "memory-history": inApplication(
      async () => (await import("../devices/memory/history/history-page.tsx")).HistoryPage,
    ),
  }),
  "connector-obsidian": page(async () => (await import("../connectors/obsidian/obsidian-page.tsx")).ObsidianPage),
  "device-obsidian": page(async () => (await import("../connectors/obsidian/obsidian-page.tsx")).ObsidianPage),
  "coding-agents": inApplication(
    async () => (await import("../coding-agents/coding-agents-page.tsx")).CodingAgentsPage,
  ),
  "this-computer": inApplication(
    async () => (await import("../this-computer/this-computer-page.tsx")).ThisComputerPage,
  ),
  settings: page(async () => (await import("../application/application-page.tsx")).ApplicationPage),
  help: page(async () => (await import("../help/help-page.tsx")).HelpPage),
  "help-submit": page(async () => (await import("../help/help-feedback-submit-page.tsx")).HelpFeedbackSubmitPage),
  "clear-cache": page(async () => (await import("../privacy/clear-cache-page.tsx")).ClearCachePage),
  privacy: page(async () => (await import("../privacy/privacy-page.tsx")).PrivacyPage),
  shortcuts: page(async () => (await import("../shortcuts/shortcut-settings-page.tsx")).ShortcutSettingsPage),
  "notification-settings": page(
    async () => (await import("../notifications/notification-settings-page.tsx")).NotificationSettingsPage,
  ),
  "feature-intro": page(async () => (await import("../application/feature-intro-page.tsx")).FeatureIntroPage),
} satisfies Record<Exclude<SettingsSection, Elsewhere>, SettingsPage>;

export const sectionIcons: Record<ParentSection, LucideIcon> = {
  account: CircleUserRound,
  devices: Server,
  credits: Coins,
  connectors: Plug,
  im: MessagesSquare,
  memory: NotebookText,
  settings: SlidersHorizontal,
  privacy: Shield,
  help: LifeBuoy,
};
