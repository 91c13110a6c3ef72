import { count, filledText, isRecord, mapped, openRecord, or, readJson, text, type ReadBy } from "#shared/readers.ts";
import { otaRequest, type OtaSource } from "./ota-request.ts";
import { compareOtaVersions } from "./firmware-status.ts";

const offer = openRecord({
  id: count,
  version: mapped(filledText(64), (version) => version.trim()),
  description: or(text(), ""),
});
export type FirmwareOffer = { id: number; version: string; description: string; isForced: boolean };

const MUST = new Set(["force", "mandatory", "required"]);

/** The makers demand it, in one of the ways in which they say so. */
export function isForcedOtaPayload(payload: Record<string, unknown> | undefined): boolean {
  if (!payload) return false;
  const bios = payload["biosState"] ?? payload["bios_state"];
  return (
    [payload["force"], payload["forceUpdate"], payload["force_update"]].includes(true) ||
    [payload["upgradeMethod"], payload["upgrade_method"]].includes(2) ||
    (typeof bios === "string" && MUST.has(bios.trim().toLowerCase()))
  );
}

/** Asks for newer firmware: the makers, or only what the device has heard lately. */
export async function checkFirmware(source: OtaSource, mode?: "cached"): Promise<FirmwareOffer | undefined> {
  const answer = await otaRequest(source, "POST", "/firmware/check", { body: mode ? { mode } : {}, timeoutMs: 30_000 });
  const read: ReadBy<typeof offer> | undefined = offer(answer);
  if (!read || read.id <= 0) return undefined;
  const { id, version, description } = read;
  return { id, version, description, isForced: isForcedOtaPayload(read) };
}

export const isNewerFirmware = (
  found: FirmwareOffer | undefined,
  installed: string | undefined,
): found is FirmwareOffer =>
  found !== undefined && (installed === undefined || compareOtaVersions(found.version, installed) > 0);

/** Under which names the words for a language may stand, the best first. */
export function otaDescriptionLocaleKeys(language = "zh-CN"): string[] {
  const own = language.trim().replace("-", "_").toLowerCase();
  const [base = ""] = own.split("_");
  const keys = [
    own,
    base === "zh" && (/tw|hk/.test(own) ? "zh_tw" : "zh_cn"),
    base && `${base}_${base}`,
    base,
    base === "ja" && "ja_jp",
    base === "ko" && "ko_kr",
    "en_us",
    "zh_cn",
  ];
  return [...new Set(keys.flatMap((key) => key || []))];
}

/** What is new, in the user's language as far as the makers wrote it. */
export function resolveOtaReleaseNotes(description: string, language?: string): string {
  if (!description.trim()) return "";
  const texts = readJson(description, (value) => (isRecord(value) ? value : undefined));
  if (!texts) return description;
  const words = [...otaDescriptionLocaleKeys(language).map((key) => texts[key]), ...Object.values(texts)];
  return (words.find((one) => typeof one === "string" && one.trim() !== "") as string | undefined) ?? "";
}

export const downloadFirmware = (source: OtaSource, id: number): Promise<unknown> =>
  otaRequest(source, "POST", "/downloads", { body: { firmware_id: id } });

/** Whether the device has said clearly that it installs now. */
export function isAcceptedDeviceOtaUpgrade(result: unknown): boolean {
  if (!isRecord(result) || result["upgrade_started"] === false) return false;
  const { status } = result as { status?: unknown };
  return status === "upgrade_started" || (status === undefined && result["upgrade_started"] === true);
}

export const upgradeFirmware = (source: OtaSource, id: number): Promise<unknown> =>
  otaRequest(source, "POST", "/upgrades", { body: { firmware_id: id } });
