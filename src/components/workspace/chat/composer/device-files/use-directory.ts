import { useEffect, useEffectEvent, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { compareNames } from "#src/utils/name-order.ts";

const PAGE = 100;

type Listing = {
  items: readonly NasFileItem[];
  total: number;
  /** The last one that has come, from 1. */
  page: number;
  hasMore: boolean;
  state: "idle" | "loading" | "failed";
};
const unread: Listing = { items: [], total: 0, page: 0, hasMore: false, state: "loading" };

/** Folders first, names as the language of the interface orders them. */
export function inOrder(items: Iterable<NasFileItem>): NasFileItem[] {
  return [...items].toSorted(
    (one, other) => Number(other.is_dir) - Number(one.is_dir) || compareNames(one.filename, other.filename),
  );
}

/** What a folder of the device holds, from the moment that it is shown. */
export function useDirectory(client: LocalServerClient, path: string, isShown: boolean) {
  const [listing, setListing] = useState(unread);
  const load = (page: number) =>
    client.getFileList(path, { index: page, size: PAGE }).then(
      ({ content, total }) =>
        setListing((before) => {
          // Files that came or went meanwhile move others from page to page.
          const all = new Map([...before.items, ...content].map((item) => [item.path, item]));
          const items = inOrder(all.values());
          return { items, total, page, hasMore: content.length > 0 && items.length < total, state: "idle" };
        }),
      (error: unknown) => {
        console.warn("[content-tree] a folder couldn't be listed:", error);
        setListing((before) => ({ ...before, state: "failed" }));
      },
    );
  const onShown = useEffectEvent(() => {
    if (listing.page === 0) void load(1);
  });
  useEffect(() => {
    if (isShown) onShown();
  }, [isShown]);
  const loadMore = () => {
    setListing({ ...listing, state: "loading" });
    void load(listing.page + 1);
  };
  return { ...listing, loadMore };
}
