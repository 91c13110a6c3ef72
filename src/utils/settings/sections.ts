import { isOneOf } from "#shared/readers.ts";
import { regionFacts } from "../session/index.ts";

/** Sections that the dialog's sidebar leads to, in its order. */
export const PARENT_SECTIONS = [
  "account",
  "devices",
  "credits",
  "connectors",
  "im",
  "memory",
  "settings",
  "privacy",
  "help",
] as const;
export type ParentSection = (typeof PARENT_SECTIONS)[number];

/** The pages behind them: their titles, and where their way back leads. */
const SECONDARY_SECTION_HEADERS = {
  "account-name": { titleKey: "account.editName", fallback: "account" },
  "account-deregister": { titleKey: "account.deregister.title", fallback: "account" },
  "account-security": { titleKey: "security.title", fallback: "account" },
  "login-history": { titleKey: "security.loginHistory", fallback: "account-security" },
  "login-devices": { titleKey: "security.loginDevices", fallback: "account-security" },
  "two-factor": { titleKey: "twoFactor.title", fallback: "account-security" },
  "recovery-email": { titleKey: "recoveryEmail.title", fallback: "account-security" },
  password: { titleKey: "account.passwordManagement.title", fallback: "account" },
  device: { titleKey: "deviceDetail.title", fallback: "devices" },
  "device-name": { titleKey: "deviceName.title", fallback: "device" },
  "device-timezone": { titleKey: "timezone.title", fallback: "device" },
  "device-firmware": { titleKey: "firmware.title", fallback: "device" },
  "device-ai-models": { titleKey: "firmware.title", fallback: "device" },
  "device-components": { titleKey: "components.title", fallback: "device" },
  "device-runtime": { titleKey: "deviceRuntime.title", fallback: "device" },
  "device-connection": { titleKey: "detail.connectionAndService", titleNs: "device", fallback: "device" },
  "device-storage": { titleKey: "deviceStorage.title", fallback: "device" },
  "device-snapshot": { titleKey: "deviceSnapshot.title", fallback: "device" },
  "device-remote-assistance": { titleKey: "remoteAssistance.title", fallback: "device" },
  "device-obsidian": { titleKey: "obsidian.title", fallback: "device" },
  "device-ambient-light": { titleKey: "ambientLight.title", fallback: "device" },
  "connector-obsidian": { titleKey: "obsidian.title", fallback: "connectors" },
  "coding-agents": { titleKey: "agentTools.title", fallback: "connectors" },
  "this-computer": { titleKey: "thisComputer.title", fallback: "connectors" },
  "connect-device": { titleKey: "connect.bindNew", fallback: "devices" },
  "clear-cache": { titleKey: "clearCache.title", fallback: "privacy" },
  "help-submit": { titleKey: "help.submit.title", fallback: "help" },
  "notification-settings": { titleKey: "notifications.settingsTitle", fallback: "settings" },
  shortcuts: { titleKey: "shortcuts.title", fallback: "settings" },
  "memory-apps": { titleKey: "memoryApps.title", fallback: "memory" },
  "memory-titles": { titleKey: "memoryTitles.title", fallback: "memory" },
  "memory-history": { titleKey: "memoryHistory.title", fallback: "memory" },
  "feature-intro": { titleKey: "featureIntro.title", fallback: "settings" },
} as const;

/** Addresses name the list of notices, too. It is no page of the settings. */
const NOTICES = "notifications";

type TableSection = keyof typeof SECONDARY_SECTION_HEADERS;
export type SettingsSection =
  | ParentSection
  | TableSection
  | "account-identifier"
  | "device-storage-category"
  | typeof NOTICES;

/** What is asked for under another name, or is part of another section by now. */
const aliases = { "desktop-pet": "settings", "device-memory": "memory" } as const;
export type RequestedSection = SettingsSection | keyof typeof aliases;

export const DEFAULT_SETTINGS_SECTION: SettingsSection = "account";
export const STORAGE_CATEGORIES = ["image", "video", "audio", "document", "other", "recycle"] as const;
type StorageCategory = (typeof STORAGE_CATEGORIES)[number];

const known: ReadonlySet<unknown> = new Set([
  ...PARENT_SECTIONS,
  ...Object.keys(SECONDARY_SECTION_HEADERS),
  "account-identifier",
  "device-storage-category",
  NOTICES,
  ...Object.keys(aliases),
]);

export const isSettingsSectionId = (id: unknown): id is RequestedSection => known.has(id);

const isAlias = (id: RequestedSection): id is keyof typeof aliases => Object.hasOwn(aliases, id);
export const sectionOf = (id: RequestedSection): SettingsSection => (isAlias(id) ? aliases[id] : id);

/** Reads a section that an address names. */
export const readSection = (id: unknown): SettingsSection | undefined =>
  isSettingsSectionId(id) ? sectionOf(id) : undefined;

/** The section on show for one that an address names. */
export const shownSection = (id: SettingsSection = DEFAULT_SETTINGS_SECTION): SettingsSection =>
  id === NOTICES ? "settings" : id;

/** What a section is opened with, beside its name. They are search parameters of the same names. */
export type SettingsExtra = Partial<
  Record<
    | "deviceId"
    | "deviceSetup"
    | "storageCategory"
    | "componentId"
    | "channel"
    | "creditsView"
    | "planCode"
    | "billingCycle"
    | "imConnect"
    | "imAgent"
    | "connectorSource"
    | "connectorProvider"
    | "connectorConnection"
    | "cameraId"
    | "cameraEventId"
    | "cameraDeviceSn",
    string | undefined
  >
>;

export type SecondaryHeader = {
  titleKey:
    | (typeof SECONDARY_SECTION_HEADERS)[TableSection]["titleKey"]
    | "connect.downloadApp"
    | "cloudPurchase.open"
    | "identifier.emailTitle"
    | "identifier.phoneTitle"
    | "paidExperience.booster"
    | "credits.manageTitle"
    | "credits.subscribeTitle"
    | "deviceStorageCategory.title"
    | `deviceStorage.categories.${StorageCategory}`;
  /** The profile texts hold the title unless this names others. */
  titleNs?: "device";
  /** Where the way back leads. */
  fallback: SettingsSection;
  extra?: SettingsExtra;
  /** The way back takes the place of this page in the history. */
  replace?: true;
};

function connectDeviceHeader(deviceSetup: string, noDeviceBound: boolean): SecondaryHeader {
  // Without a device, and where none can be rented, there is nothing to choose from.
  const skipsChoice = noDeviceBound || (deviceSetup === "cloud" && !regionFacts().offersRent);
  return {
    titleKey: deviceSetup === "tolv" ? "connect.downloadApp" : "cloudPurchase.open",
    fallback: deviceSetup !== "code" && skipsChoice ? "devices" : "connect-device",
    ...(deviceSetup === "code" && { extra: { deviceSetup: "cloud" } }),
    replace: true,
  };
}

const creditsHeaders: Record<string, SecondaryHeader> = {
  booster: {
    titleKey: "paidExperience.booster",
    fallback: "credits",
    extra: { creditsView: "main" },
    replace: true,
  },
  manage: { titleKey: "credits.manageTitle", fallback: "credits" },
  subscribe: {
    titleKey: "credits.subscribeTitle",
    fallback: "credits",
    extra: { creditsView: "main" },
    replace: true,
  },
};

/** Title and way back of a page behind a section; sections themselves have none. */
export function getSecondaryHeader(
  section: string | undefined,
  { deviceId, deviceSetup, channel, creditsView = "main", storageCategory }: SettingsExtra,
  noDeviceBound: boolean,
): SecondaryHeader | undefined {
  if (!isSettingsSectionId(section)) return undefined;
  const ofDevice = deviceId ? { extra: { deviceId } } : {};
  if (section === "connect-device" && deviceSetup) return connectDeviceHeader(deviceSetup, noDeviceBound);
  if (section === "account-identifier") {
    return {
      titleKey: channel === "email" ? "identifier.emailTitle" : "identifier.phoneTitle",
      fallback: "account",
    };
  }
  if (section === "credits")
    return Object.hasOwn(creditsHeaders, creditsView) ? creditsHeaders[creditsView] : undefined;
  if (section === "device-storage-category") {
    const titleKey = isOneOf(STORAGE_CATEGORIES, storageCategory)
      ? (`deviceStorage.categories.${storageCategory}` as const)
      : "deviceStorageCategory.title";
    return { titleKey, fallback: "device-storage", ...ofDevice };
  }
  if (!Object.hasOwn(SECONDARY_SECTION_HEADERS, section)) return undefined;
  return { ...SECONDARY_SECTION_HEADERS[section as TableSection], ...(section.startsWith("device") && ofDevice) };
}
