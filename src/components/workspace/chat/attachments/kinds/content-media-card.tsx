import { cardOf, visibleContentMediaItems } from "#src/utils/chat-text/produced-files-view.ts";
import { SearchResultBlock } from "../../../chat-content/media/search-result-block.tsx";
import { AttachmentFallback } from "../fallback.tsx";
import type { AttachmentRendererProps } from "../renderer.ts";

/** Pictures, films and files that the agent has found. Those that it made have their own list. */
export function ContentMediaCard({ attachment }: Pick<AttachmentRendererProps, "attachment">) {
  const card = cardOf(attachment);
  if (card?.kind !== "content.media") return <AttachmentFallback attachment={attachment} />;
  const items = visibleContentMediaItems(card);
  if (card.source === "produced" || items.length === 0) return null;
  return (
    <div className="px-(--column-inset)">
      <SearchResultBlock items={items} />
    </div>
  );
}
