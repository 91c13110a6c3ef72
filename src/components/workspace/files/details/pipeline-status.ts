import { isRecord, text } from "#shared/readers.ts";
import { t } from "#src/i18n/content.ts";

/** What the device makes of a file, in the order in which it is told. */
export const PIPELINE_STAGES = ["thumbnail", "ocr", "document", "index"] as const;
export type PipelineStage = (typeof PIPELINE_STAGES)[number];
export type Pipeline = Readonly<Record<string, unknown>>;

export const pipelineIn = (more: unknown): Pipeline | undefined => {
  const pipeline = isRecord(more) ? more["pipeline"] : undefined;
  return isRecord(pipeline) ? pipeline : undefined;
};

const SETTLED = new Set(["done", "failed", "na"]);
/** Whether the device is still at work on one of the stages. */
export const isFilePipelineProcessing = (pipeline: Pipeline | undefined): boolean =>
  PIPELINE_STAGES.some((stage) => {
    const status = text(64)(pipeline?.[stage]);
    return status !== undefined && !SETTLED.has(status);
  });

/** Why a stage has failed, as the device names it. */
export function pipelineFailReason(pipeline: Pipeline, stage: PipelineStage): string | undefined {
  const reasons = pipeline["reasons"];
  return isRecord(reasons) ? text(256)(reasons[stage]) : undefined;
}

const REASONS = {
  too_large: "tooLarge",
  encrypted: "encrypted",
  unsupported: "unsupported",
  damaged: "damaged",
} as const;

export function pipelineStatusText(status: string | undefined, reason?: string): string {
  if (status === "done") return t("content:fileDetail.pipeline.statusDone");
  if (status === "na") return t("content:fileDetail.pipeline.statusNa");
  if (status !== "failed") return t("content:fileDetail.pipeline.statusProcessing");
  const word = REASONS[reason as keyof typeof REASONS] as (typeof REASONS)[keyof typeof REASONS] | undefined;
  const failed = t("content:fileDetail.pipeline.statusFailed");
  return word ? `${failed} · ${t(`content:fileDetail.pipeline.reason.${word}`)}` : failed;
}
