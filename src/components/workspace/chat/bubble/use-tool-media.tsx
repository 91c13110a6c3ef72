import { type ReactNode, useMemo } from "react";
import type { ChatAttachment } from "#src/utils/chat/timeline/records.ts";
import type { TimelineModel } from "#src/utils/chat/timeline/views/rows.ts";
import { groupAdjacentTools } from "#src/utils/chat/timeline/views/tool-groups.ts";
import {
  type ContentMediaCard,
  contentMediaPlacementView,
  visibleContentMediaItems,
} from "#src/utils/chat-text/produced-files-view.ts";
import { SearchResultBlock } from "../../chat-content/media/search-result-block.tsx";

type ToolMedia = {
  /** The cards that stand below the row of their call. */
  placedIds: ReadonlySet<string>;
  renderMedia?: (itemId: string) => ReactNode;
};
const NONE: ToolMedia = { placedIds: new Set() };

/** Brings pictures and films to the call that has found them, as long as its row can be seen. */
export function useToolMedia(attachments: ChatAttachment[] | undefined, model: TimelineModel, isOpen: boolean) {
  return useMemo((): ToolMedia => {
    if (!isOpen || !attachments?.length) return NONE;
    const calls = new Map(
      groupAdjacentTools(model.rows).flatMap((row) => {
        const activity = "itemId" in row ? model.activities.get(row.itemId) : undefined;
        return activity?.kind === "tool" && activity.callId && "itemId" in row ? [[row.itemId, activity.callId]] : [];
      }),
    );
    const { byCallId, placedIds } = contentMediaPlacementView(attachments, [...calls.values()]);
    if (placedIds.size === 0) return NONE;
    const renderMedia = (itemId: string) => {
      const cards = byCallId.get(calls.get(itemId) ?? "");
      return cards && <ToolMediaPanel cards={cards} />;
    };
    return { placedIds, renderMedia };
  }, [attachments, model, isOpen]);
}

const ToolMediaPanel = ({ cards }: { cards: readonly ContentMediaCard[] }) => (
  <div data-tool-media-panel="" className="grid grid-cols-1 gap-2 py-1.5 pl-6.5">
    {cards.map((card) => (
      <SearchResultBlock key={card.id} items={visibleContentMediaItems(card)} />
    ))}
  </div>
);
