import { expect, test } from "vitest";
import { dragItemsToNasItems, readContextTreeDrag, writeContextTreeDrag } from "./drag-data.ts";

const transferOf = (data = new Map<string, string>()) =>
  ({
    setData: (type: string, text: string) => void data.set(type, text),
    getData: (type: string) => data.get(type) ?? "",
    get types() {
      return [...data.keys()];
    },
    data,
  }) as unknown as DataTransfer & { data: Map<string, string> };

test("all that was chosen is dragged, however much it is, and a part of it is never taken alone", () => {
  const chosen = dragItemsToNasItems(
    Array.from({ length: 12_000 }, (_, at) => ({ path: `/many/${at}`, name: `${at}`, isDir: false, fileType: 10 })),
  );
  const transfer = transferOf();
  writeContextTreeDrag(transfer, "A", chosen, true);
  expect(readContextTreeDrag(transfer, "A")).toMatchObject({ canMove: true, items: { length: 12_000 } });
  expect(readContextTreeDrag(transfer, "B")).toBeNull();

  // As another window gets it: only what the drag itself tells.
  const elsewhere = transferOf(new Map(transfer.data));
  writeContextTreeDrag(transferOf(), "A", chosen.slice(0, 1), true);
  expect(readContextTreeDrag(elsewhere, "A")).toBeNull();
});
