import { isCloudDefaultModelId } from "#src/services/cloud-models/index.ts";
import type { DeviceModel } from "#src/services/local-server/index.ts";

/** A model that an agent can answer with. */
export type ChatModel = {
  id: string;
  name: string;
  model: string;
  sourceType: "local" | "api-key";
  /** Absent for a model that neither the cloud nor the user has put there. */
  catalogSource?: "cloud" | "custom";
};

const AI_PROXY = /^https?:\/\/(127\.0\.0\.1|localhost):\d+\/api\/v1\/ai-proxy\/v1\/?$/;

const normal = (text = "") => text.trim().toLowerCase();

/** Older devices don't name the source of a model, but reach the cloud's through themselves. */
const isLegacyCloudRow = ({ provider, base_url }: Partial<DeviceModel>) =>
  ["morvane", "cloud"].includes(normal(provider)) || AI_PROXY.test(normal(base_url));

function catalogSourceOf(row: DeviceModel, accountCloudModels: ReadonlySet<string>): ChatModel["catalogSource"] {
  if (row.source === "cloud" || row.source === "custom") return row.source;
  const isCloud = accountCloudModels.has(row.id) || isCloudDefaultModelId(row.id) || isLegacyCloudRow(row);
  return isCloud ? "cloud" : undefined;
}

export const isCloudModel = (row: DeviceModel | undefined): boolean =>
  row !== undefined && catalogSourceOf(row, new Set()) === "cloud";

export function toChatModel(row: DeviceModel, accountCloudModels: ReadonlySet<string>): ChatModel {
  const catalogSource = catalogSourceOf(row, accountCloudModels);
  return {
    id: row.id,
    name: row.display_name || row.name || row.id,
    model: row.model ?? "",
    sourceType: row.provider === "ollama" ? "local" : "api-key",
    ...(catalogSource && { catalogSource }),
  };
}
