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
import type { ParentSection, SettingsSection } from "#src/utils/settings/sections.ts";

type SettingsPage = ComponentType & { load?: () => Promise<unknown> };

const page = (load: () => Promise<ComponentType>) =>
  laterComponent(load, createElement(SkeletonText, { className: "pt-3" }));

/**
 * The page of each section, loaded when it opens. A feature adds its pages here, one line each; the sidebar shows a
 * section as soon as it has one. Titles and ways back stand in `#src/utils/settings/sections.ts`.
 */
export const settingsPages: Partial<Record<SettingsSection, SettingsPage>> = {
  "device-storage-category": page(async () => (await import("../storage/category-page.tsx")).StorageCategoryPage),
  devices: page(async () => (await import("../devices/devices-page.tsx")).DevicesPage),
  device: page(async () => (await import("../devices/device-page.tsx")).DevicePage),
  "device-firmware": page(async () => (await import("../devices/firmware/firmware-page.tsx")).FirmwarePage),
  "device-ai-models": page(async () => (await import("../devices/packages/ai-models-page.tsx")).AIModelsPage),
  "device-components": page(async () => (await import("../devices/packages/components-page.tsx")).ComponentsPage),
  "device-snapshot": page(async () => (await import("../devices/snapshot-page.tsx")).DeviceSnapshotPage),
  "device-storage": page(async () => (await import("../devices/storage/storage-page.tsx")).DeviceStoragePage),
  "device-runtime": page(async () => (await import("../devices/runtime/runtime-page.tsx")).DeviceRuntimePage),
  "device-connection": page(async () => (await import("../devices/connection-page.tsx")).DeviceConnectionPage),
  "device-timezone": page(async () => (await import("../devices/clock/timezone-page.tsx")).DeviceTimezonePage),
  "device-remote-assistance": page(
    async () => (await import("../devices/remote-help/remote-help-page.tsx")).DeviceRemoteAssistancePage,
  ),
  credits: page(async () => (await import("../credits/credits-page.tsx")).CreditsPage),
  connectors: page(async () => (await import("../connectors/connectors-page.tsx")).ConnectorsPage),
  "coding-agents": page(async () => (await import("../coding-agents/coding-agents-page.tsx")).CodingAgentsPage),
  settings: page(async () => (await import("../application/application-page.tsx")).ApplicationPage),
  privacy: page(async () => (await import("../privacy/privacy-page.tsx")).PrivacyPage),
  shortcuts: page(async () => (await import("../shortcuts/shortcut-settings-page.tsx")).ShortcutSettingsPage),
  "feature-intro": page(async () => (await import("../application/feature-intro-page.tsx")).FeatureIntroPage),
};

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
