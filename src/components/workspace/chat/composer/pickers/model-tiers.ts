import { CLOUD_DEFAULT_MODEL_IDS, isCloudDefaultModelId } from "#src/services/cloud-models/index.ts";
import type { ChatModel } from "#src/stores/workspace/index.ts";

export type ModelTier = { id: string; label: string };

const TIERS = CLOUD_DEFAULT_MODEL_IDS.length;

/** The steps of the slider, the quickest first; none when there is more to choose than these. */
export function resolveModelTierOptions(models: readonly ChatModel[], value: string | null): ModelTier[] {
  const labels = new Map(
    models
      .filter(({ id, catalogSource }) => catalogSource === "cloud" && isCloudDefaultModelId(id))
      .map(({ id, name }) => [id, name]),
  );
  const isWhole = models.length === TIERS && labels.size === TIERS && (value === null || labels.has(value));
  return isWhole ? CLOUD_DEFAULT_MODEL_IDS.map((id) => ({ id, label: labels.get(id) ?? id })) : [];
}
