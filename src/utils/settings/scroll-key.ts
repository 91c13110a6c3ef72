import { type RequestedSection, sectionOf } from "./sections.ts";

/** Names a settings page by what makes it another page. */
export function settingsScrollKey(
  settings?: RequestedSection,
  deviceId = "",
  storageCategory = "",
  creditsView = "main",
  channel = "",
  deviceSetup = "choice",
): string {
  const section = settings ? sectionOf(settings) : "";
  const isDevice = section === "device" || section.startsWith("device-");
  const parts = [
    section,
    isDevice ? deviceId : "",
    section === "device-storage-category" ? storageCategory : "",
    section === "credits" ? creditsView : "",
    section === "account-identifier" ? channel : "",
  ];
  return [...parts, ...(section === "connect-device" ? [deviceSetup] : [])].join(":");
}
