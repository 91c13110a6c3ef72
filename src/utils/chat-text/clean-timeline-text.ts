import {
  hidePartialCreationRecommendationActionResult,
  hidePartialCreationRecommendationEnvelope,
  parseCreationRecommendationActionResult,
  parseCreationRecommendationEnvelope,
} from "#src/services/local-server/creation/envelope.ts";
import { isUserCreditsInsufficientError } from "../chat/converters/errors/credits.ts";
import { stripCronSummaryFence } from "./cron-fences.ts";
import { stripCronActionPreview } from "./cron-proposals.ts";
import { stripAppBlock, stripConnectorSetupDraftFences } from "./fenced-blocks.ts";
import { redactFocusRuntimeDetails } from "./runtime-details.ts";
import { stripWizardContent } from "./schedule-wizard.ts";
import { extractThinkBlock } from "./think-block.ts";

/** What of a reply is for reading. The rest is for cards and forms, or says what another place shows. */
export function cleanTimelineText(raw: string, streaming = false): string {
  if (isUserCreditsInsufficientError({ message: raw })) return "";
  let text = stripAppBlock(stripCronActionPreview(stripCronSummaryFence(stripWizardContent(raw))));
  text = redactFocusRuntimeDetails(stripConnectorSetupDraftFences(text));
  text = parseCreationRecommendationActionResult(extractThinkBlock(text).body).body;
  text = parseCreationRecommendationEnvelope(text, { allowExpired: true }).body;
  if (!streaming) return text;
  return hidePartialCreationRecommendationEnvelope(hidePartialCreationRecommendationActionResult(text));
}
