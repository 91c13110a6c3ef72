import { useCallback, useState } from "react";
import { setChatDisclosure, useOpenToolDetails } from "#src/stores/chat/view-state/disclosure.ts";
import { useTurn } from "./surroundings.ts";

/** Which of these calls show their details. Without a scope that lasts as long as the rows do. */
export function useToolDetails(itemIds: readonly string[]) {
  const { scope, turnKey } = useTurn();
  const remembered = useOpenToolDetails(scope, turnKey, itemIds);
  const [local, setLocal] = useState<ReadonlySet<string>>(new Set());
  const toggle = useCallback(
    (itemId: string, next: boolean) => {
      if (scope) setChatDisclosure(scope, turnKey, `item:${itemId}`, next, false);
      else setLocal((open) => new Set([...open].filter((id) => id !== itemId).concat(next ? itemId : [])));
    },
    [scope, turnKey],
  );
  return { open: scope ? remembered : local, toggle };
}
