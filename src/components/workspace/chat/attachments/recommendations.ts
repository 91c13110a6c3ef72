import type { ChatAttachment } from "#src/utils/chat/timeline/records.ts";
import { isValidOrvellSharePackageId } from "#src/utils/orvell-share/package-id.ts";
import { readAttachmentPayload } from "./payload.ts";

type Carrier = Pick<ChatAttachment, "payload">;

/** An agent of the template store that would suit the user. */
export function agentTemplateRecommendationOf({ payload }: Carrier) {
  const read = readAttachmentPayload("agent-template.recommendation", payload);
  const [templateId = "", title = "", reason = ""] = [read.template_id, read.title, read.reason].map((text) =>
    text?.trim(),
  );
  return title && isValidOrvellSharePackageId(templateId) ? { templateId, title, reason } : undefined;
}

/** Something that the agent could make of what was said. */
export function artifactRecommendationOf({ payload }: Carrier) {
  const { title, reason, ...more } = readAttachmentPayload("artifact.recommendation", payload);
  return title && reason ? { title, reason, ...more } : undefined;
}
