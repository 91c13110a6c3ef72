import { create } from "zustand";
import { snMatches } from "#shared/device-serial.ts";
import { withinAny } from "#src/utils/device-files/paths.ts";
import { Listeners } from "#shared/listeners.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { canRead, treeLoading } from "./loading.ts";
import {
  ancestorsOf,
  groupOf,
  groupWith,
  rootOfSelection,
  selectionKeyOf,
  type TreeSelection,
  withLoadedDescendants,
  withoutBranches,
} from "./selection.ts";
import { type ContextTree, emptyTree, type ExternalOpen, type IsAllowed, type TreeData } from "./state.ts";

/** What was chosen by its box stays so, wherever the focus goes. */
const focusedOn = (selected: TreeSelection | null, { checkboxes }: TreeData): Partial<TreeData> => ({
  selected,
  ...(!checkboxes && { selection: selected ? groupOf(selected) : new Map(), checking: false }),
  systemView: null,
});

const without = (paths: TreeData["expanded"], isGone: (path: string) => boolean): TreeData["expanded"] =>
  Object.fromEntries(Object.entries(paths).filter(([path]) => !isGone(path)));
const asSet = (paths: readonly string[]): TreeData["expanded"] =>
  Object.fromEntries(paths.map((path) => [path, true as const]));

/** Every view of the device's files hears here of a folder that has changed. */
export const folderChanged = new Listeners<[path: string]>();

/** The library's tree: which folders are open, what they hold, and what is chosen in them. One for the whole page. */
export const useContextTreeStore = create<ContextTree>((set, get) => {
  const loading = treeLoading(get, set);
  /** What may be checked while several entries are chosen. */
  let isAllowed: IsAllowed = () => true;

  const load = (path: string, open?: ExternalOpen) => {
    const page = get().nodes.get(path);
    if (page?.loading || (page?.loadedOnce && !page.error)) return;
    void loading.fetchPage(path, page?.nextIndex ?? 1, false, open);
  };
  const open = (path: string, how?: ExternalOpen) => {
    if (!canRead(get(), path) && !how) return;
    set(({ expanded }) => ({ expanded: { ...expanded, [path]: true } }));
    load(path, how);
  };
  const close = (path: string) => set(({ expanded }) => ({ expanded: without(expanded, (one) => one === path) }));
  const allowed = (selections: Iterable<TreeSelection>) => groupOf(...[...selections].filter(isAllowed));

  return {
    ...emptyTree,

    configure({ client, roots, deviceSn = null }) {
      const before = get();
      if (deviceSn !== null && before.deviceSn !== null && !snMatches(deviceSn, before.deviceSn)) {
        loading.endGeneration();
        loading.forget();
        set({ ...emptyTree, mediaGuard: before.mediaGuard, client, roots, deviceSn });
        return;
      }
      const sn = deviceSn ?? before.deviceSn;
      if (client === before.client && roots === before.roots && sn === before.deviceSn) return;
      const isOtherClient = client !== before.client;
      // What was loaded ahead for this device may still come.
      if (isOtherClient && before.client) loading.endGeneration();
      set({ client, roots, deviceSn: sn });
      if (!isOtherClient || !client) return;
      // What was cut off, or has failed meanwhile, is asked for again.
      for (const [path, page] of get().nodes)
        if (page.loading || page.error !== null) {
          if (canRead(get(), path)) void loading.fetchPage(path, page.nextIndex);
          else {
            close(path);
            // Left as it is, it would seem to be on its way for ever, and never be asked for again.
            set(({ nodes }) => ({ nodes: new Map([...nodes].filter(([one]) => one !== path)) }));
          }
        }
    },
    setMediaGuard: (mediaGuard) => set({ mediaGuard }),
    setConsented: (consented) => set({ consented }),
    reset() {
      loading.endGeneration();
      loading.forget();
      set(emptyTree);
    },
    hydrate({ expanded, selected }) {
      const open = asSet(expanded.filter((path) => canRead(get(), path)));
      set((state) => ({ expanded: open, ...focusedOn(selected, state) }));
      const root = selected && rootOfSelection(get().roots, selected);
      // The others are loaded when they come into view.
      for (const path of root ? ancestorsOf(selected.path, root.path) : []) if (open[path]) load(path);
    },

    fetchPage: (path, index, replace, how) => void loading.fetchPage(path, index, replace, how),
    ensureLoaded: (path) => load(path),
    invalidate(path) {
      folderChanged.tell(path);
      const { client, nodes, expanded } = get();
      const page = nodes.get(path);
      if (client && expanded[path] && page?.loadedOnce && canRead(get(), path)) {
        // What was on its way may be older than the change.
        loading.outdate(path);
        // Else it stays the same one: who waits for what is new knows the next list by its being another.
        if (page.loading) set({ nodes: new Map(nodes).set(path, { ...page, loading: false }) });
        void loading.followChange(path, client);
        return;
      }
      loading.outdate(path);
      set(({ nodes: now }) => ({ nodes: new Map([...now].filter(([one]) => one !== path)) }));
      if (expanded[path]) load(path);
    },
    revalidate: () => void loading.revalidate(),
    async prefetch({ client, paths }) {
      if (get().client) return;
      if (get().deviceSn !== null && !snMatches(get().deviceSn, client.deviceSn)) get().reset();
      set({ deviceSn: client.deviceSn });
      await Promise.all(paths.map((path) => loading.refreshed(path, client, true)));
    },
    removeSubtree(gone) {
      const { selected, selection } = get();
      const isGone = withinAny([gone].flat());
      const remaining = new Map([...selection].filter(([, { path }]) => !isGone(path)));
      const wasInside = selected !== null && isGone(selected.path);
      set(({ nodes, expanded, consented }) => ({
        nodes: new Map([...nodes].filter(([path]) => !isGone(path))),
        expanded: without(expanded, isGone),
        consented: without(consented, isGone),
        selection: remaining,
        ...(wasInside && { selected: [...remaining.values()].at(-1) ?? null }),
      }));
      loading.outdateAll(isGone);
      return wasInside;
    },

    select: (selection) => set((state) => focusedOn(selection, state)),
    expand: open,
    collapse: close,
    toggleExpand: (path, how) => (get().expanded[path] ? close(path) : open(path, how)),
    selectAndToggle(selection, how) {
      get().select(selection);
      get().toggleExpand(selection.path, how);
    },
    revealPath(selection) {
      const root = rootOfSelection(get().roots, selection);
      const way = ancestorsOf(selection.path, root?.path ?? selection.path);
      const folders = (selection.isDir ? way : way.slice(0, -1)).filter((path) => canRead(get(), path));
      set((state) => ({ expanded: { ...state.expanded, ...asSet(folders) }, ...focusedOn(selection, state) }));
      for (const path of folders) load(path);
    },
    openSystemView: (systemView) => set({ systemView }),

    toggleSelect(selection) {
      const { selection: group, selected, nodes, roots } = get();
      const wasIn = group.has(selectionKeyOf(selection));
      const next = wasIn ? withoutBranches(group, [selection]) : groupWith(group, selection, nodes, roots);
      const last = [...next.values()].at(-1);
      if (!last) return;
      const focus = selected && selectionKeyOf(selected);
      const keepsFocus = wasIn && focus !== null && (next.has(focus) || !group.has(focus));
      set({
        selection: next,
        selected: keepsFocus ? selected : wasIn ? last : selection,
        checking: true,
        systemView: null,
      });
    },
    selectRange(items) {
      const last = items.at(-1);
      if (!last) return;
      const { selected, nodes, roots } = get();
      const selection = withLoadedDescendants(groupOf(...items), nodes, roots);
      const keepsFocus = selected !== null && selection.has(selectionKeyOf(selected));
      set({ selection, selected: keepsFocus ? selected : last, checking: true, systemView: null });
    },
    startChecking(allows = () => true) {
      isAllowed = allows;
      set({ checkboxes: true, checking: true, selection: new Map() });
    },
    startCheckingWith(target) {
      isAllowed = () => true;
      const { nodes, roots } = get();
      set({ checkboxes: true, checking: true, selection: groupWith(new Map(), target, nodes, roots) });
    },
    setChecked(selection) {
      const { selection: group, nodes, roots } = get();
      const isChecked = group.has(selectionKeyOf(selection));
      if (!isChecked && !isAllowed(selection)) return;
      const next = isChecked ? withoutBranches(group, [selection]) : groupWith(group, selection, nodes, roots);
      set({ selection: allowed(next.values()) });
    },
    toggleCheckedBatch(selections, allChecked) {
      const { selection: group, nodes, roots } = get();
      const next = allChecked
        ? withoutBranches(group, selections)
        : withLoadedDescendants(groupOf(...group.values(), ...selections), nodes, roots);
      set({ selection: allowed(next.values()) });
    },
    clearChecked() {
      isAllowed = () => true;
      set({ checkboxes: false, checking: false, selection: new Map() });
    },
  };
});

/** What belongs to one account isn't shown to the next. */
subscribeSessionEpochBoundary(() => useContextTreeStore.getState().reset());

/** The first page of each root is known, so that the library opens at once. */
export const isTreeCacheWarm = (deviceSn: string): boolean => {
  const { deviceSn: known, nodes } = useContextTreeStore.getState();
  return snMatches(known, deviceSn) && [...nodes.values()].some(({ loadedOnce }) => loadedOnce);
};
