import type { RecommendedAppItem, StoreCard } from "#src/stores/app-store/sources.ts";
import { RecommendedAppActionButton } from "./action-button.tsx";
import { type CardAction, useCardAction } from "./card-action.ts";

/** What is the same for all rows of the store. */
export type StoreRowActions = {
  hintId: string | undefined;
  blocked: boolean;
  onAction: (item: RecommendedAppItem, action: CardAction) => void;
};
export type StoreRowProps<Item> = StoreRowActions & { item: Item };

/** The button of an app in a list, whether it is there or not. */
export function StoreAction({ item, hintId, blocked, onAction }: StoreRowProps<StoreCard>) {
  const { action, progress } = useCardAction(item);
  return (
    <RecommendedAppActionButton
      action={action}
      progress={progress}
      name={item.qapp.name}
      hintId={hintId}
      blocked={blocked && action !== "open"}
      onAction={() => onAction(item, action)}
    />
  );
}
