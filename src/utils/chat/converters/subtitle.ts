import { t } from "#src/i18n/chat.ts";
import { parseCronFence, stripCronSummaryFence } from "#src/utils/chat-text/cron-fences.ts";
import { parseCronActionPreview, stripCronActionPreview } from "#src/utils/chat-text/cron-proposals.ts";
import { extractThinkBlock } from "#src/utils/chat-text/think-block.ts";
import { cutBetweenClusters } from "./clusters.ts";
import { isKnownErrorCode, providerErrorCodeFromText, userCreditsErrorPresentation } from "./errors/index.ts";
import { stripMarkdownPreview } from "./markdown-preview.ts";

/** A subtitle of this length goes on in the conversation. */
export const SUBTITLE_MAX_LEN = 50;
/** Marks and addresses between so few words don't take more. A reply can be a thousand times as long. */
const REACH = 10_000;

/** One plain line of what a message says, as it stands under a conversation's title. */
export function renderSubtitle(content: string, longest = SUBTITLE_MAX_LEN): string {
  const line = stripMarkdownPreview(subtitleSource(content), { reach: REACH });
  return cutBetweenClusters(line, longest, (cluster) => cluster.length);
}

/** What agents write for the client to read; a device may have cut it off. */
const FOR_CLIENTS = /<!-- \/?morvane-[^]*?(?:-->|$)/g;

function subtitleSource(text: string): string {
  const content = extractThinkBlock(text.replace(FOR_CLIENTS, "")).body;
  const task = parseCronFence(content);
  if (task) return task.postBody || task.preBody || task.summary.name;
  const prose = stripCronActionPreview(stripCronSummaryFence(content)).trim();
  if (!prose && content) return parseCronActionPreview(content)?.cronTask.name ?? cutOffName(content);
  return prose;
}

/** The name of a task whose data were cut off. */
function cutOffName(content: string): string {
  const [, cutOff] = content.split("```cron-summary");
  if (cutOff === undefined) return "";
  return /"name"\s*:\s*"((?:[^"\\]|\\.)*)"/.exec(cutOff)?.[1]?.trim() ?? "";
}

// An answer that explains "HTTP 404" must not read as a failure; a report begins with what it is.
const REPORT = /^\s*(?:\{\s*"error"|(?:\w+ ){0,3}error|http(?: status)?\s*[45]\d\d)\s*[:：]/i;

/**
 * The subtitle of a session's last message; an error reads as it does in the opened chat. With "heuristic" the error
 * is also recognised in rows of older devices, which stored it as plain text.
 */
export function normalizeConversationSubtitle(content: string, fallback?: "heuristic"): string {
  const credits = userCreditsErrorPresentation({ message: content.replace(/^\s*error:\s*/i, "") });
  if (credits) return renderSubtitle(credits.content);
  const word = content.trim();
  if (fallback && isKnownErrorCode(word)) return renderSubtitle(t(`chat:providerError.${word}`));
  const code = fallback && REPORT.test(content) ? providerErrorCodeFromText(content, true) : undefined;
  return renderSubtitle(code ? t(`chat:providerError.${code}`) : content);
}
