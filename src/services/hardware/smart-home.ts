import { isRecord } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { plainTyped } from "#src/utils/plain-typed.ts";

const SERVICE = "morvane-home-assistant.service";
const MOST_DEVICES = 256;

/** Something that Home Assistant knows, and that the device can take over for its agents. */
export type HomeAssistantDevice = Record<string, unknown> & {
  source_id: string;
  target_id: string;
  bridge_id: string;
  display_name: string;
  domain: string;
  imported: boolean;
  capabilities: string[];
};

const TEXTS = ["source_id", "target_id", "bridge_id", "display_name", "domain"];
const isDevice = (row: unknown): row is HomeAssistantDevice =>
  isRecord(row) &&
  TEXTS.every((field) => typeof row[field] === "string") &&
  typeof row["imported"] === "boolean" &&
  Array.isArray(row["capabilities"]) &&
  row["capabilities"].every((word) => typeof word === "string");

export async function listHomeAssistantDevices(
  client: Pick<LocalServerClient, "listSmartHomeDevices">,
): Promise<HomeAssistantDevice[]> {
  const answer = await client.listSmartHomeDevices();
  const rows = isRecord(answer) && Array.isArray(answer["devices"]) ? answer["devices"] : [];
  return rows.slice(0, MOST_DEVICES).filter(isDevice);
}

export type HomeAssistantLocalService = { service: typeof SERVICE; status: string; matter_available?: boolean };

export function localServiceOf(value: unknown): HomeAssistantLocalService {
  const { service, status, matter_available: matter } = isRecord(value) ? value : {};
  if (service !== SERVICE || typeof status !== "string" || !["undefined", "boolean"].includes(typeof matter))
    throw new Error("home_assistant_local_service_invalid");
  return { service, status, ...(typeof matter === "boolean" && { matter_available: matter }) };
}

/** Brings what the device's own Home Assistant knows. Answers the bridge that it came over. */
export async function syncHomeAssistantLocalService(
  client: Pick<LocalServerClient, "syncLocalSmartHome">,
): Promise<string> {
  const answer = await client.syncLocalSmartHome();
  const { bridge_id, status, source_count } = isRecord(answer) ? answer : {};
  if (typeof bridge_id !== "string" || typeof status !== "string" || typeof source_count !== "number")
    throw new Error("home_assistant_local_sync_invalid");
  return bridge_id;
}

/** The code of a Matter device: what its picture holds, or the digits below it. */
export const isValidHomeAssistantMatterCode = (text: string): boolean => {
  const code = plainTyped(text);
  return /^MT:[0-9A-Z.-]{16,240}$/.test(code) || /^(?:\d{11}|\d{21})$/.test(code.replaceAll(/[\s-]/g, ""));
};

export async function commissionHomeAssistantMatter(
  client: Pick<LocalServerClient, "commissionMatter">,
  code: string,
): Promise<void> {
  if (!isValidHomeAssistantMatterCode(code)) throw new Error("home_assistant_matter_code_invalid");
  const answer = await client.commissionMatter(plainTyped(code));
  if (!isRecord(answer) || typeof answer["status"] !== "string")
    throw new Error("home_assistant_matter_commission_invalid");
}
