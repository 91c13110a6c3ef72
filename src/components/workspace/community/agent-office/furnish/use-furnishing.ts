import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/furnishing.ts";
import { isOnline } from "#src/utils/is-online.ts";
import { standingNow } from "#src/utils/session/index.ts";
import {
  OFFICE_FURNITURE_CATALOG,
  TOWN_DEFAULT_LAYOUT_V1_ID,
  townDefaultLayoutV1,
} from "../application/default-layouts.ts";
import { TOWN_LAYOUT_LIMITS } from "../domain/dimensions.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import { officeStationCountForAgents } from "../domain/personalities.ts";
import { applyTownLayoutCommand, createTownLayoutDraft, type TownLayoutDraft } from "../editing/draft.ts";
import { LayoutEditor } from "../editing/layout-editor.ts";
import {
  keptOffice,
  officeFromRecord,
  officeOf,
  payloadOf,
  sizeLimitsOf,
  type OfficeFault,
} from "../layouts/furnished.ts";
import { officeLayouts } from "../layouts/office-layouts.ts";
import { draftOf, type KeptLayout, workKey } from "../layouts/shelf.ts";
import { newlyUnreachable } from "../layouts/unreachable.ts";

const catalog = OFFICE_FURNITURE_CATALOG;
const DRAFT_MS = 1000;
/** Who pushes a piece along step by step is still at it. */
const WAYS_MS = 300;

/** An office that somebody furnishes. */
interface Work {
  editor: LayoutEditor;
  basis: string | undefined;
  /** Which one it is by now: the cloud may have given it another id since. */
  idNow(this: void): string;
}
/** The office of the system from which one was made. */
const sourceOf = ({ id, kind, sourceLayoutId }: TownLayout): string =>
  sourceLayoutId ?? (kind === "system" ? id : TOWN_DEFAULT_LAYOUT_V1_ID);
/** The kept office into which work on this one goes. Undefined where it becomes a new one. */
const placeOf = (id: string): KeptLayout | undefined =>
  officeLayouts.get().layouts.find(({ record, isUnreadable }) => {
    const isOpen = record.editable && !isUnreadable && (!record.is_system || record.is_default);
    return record.id === id && isOpen;
  });
/** A new office's name, with a number behind it where another one has it. */
const untaken = (wished: string): string =>
  officeLayouts.get().layouts.some(({ record: { name } }) => name === wished) ? officeLayouts.freeName(wished) : wished;

/** The office that stands, and the work on it. */
export function useFurnishing(agents: readonly OfficeAgent[]) {
  const { t } = useTranslation("furnishing");
  const shelf = useSyncExternalStore(officeLayouts.subscribe, officeLayouts.get);
  const stationCount = officeStationCountForAgents(agents);
  const agentCount = agents.length;
  const team = useMemo(() => ({ stationCount, agentCount }), [stationCount, agentCount]);
  const { activeId, layouts } = shelf;
  const standing = useMemo(() => officeOf(activeId, { layouts }, team), [activeId, layouts, team]);
  const [work, setWork] = useState<Work | null>(null);
  const editor = work?.editor ?? null;
  const [isTrying, setTrying] = useState(false);
  const [isSaving, setSaving] = useState(false);

  const { copies, separated } = shelf;
  useEffect(() => {
    for (const name of copies) notify.info(t("copies", { name }));
    for (const name of separated) notify.info(t("separated", { name }));
    if (copies.length + separated.length) officeLayouts.forgetCopies();
  }, [copies, separated, t]);

  const { isLimited } = shelf;
  useEffect(() => {
    if (isLimited) notify.info(t("refused.layout-limit", { most: TOWN_LAYOUT_LIMITS.customLayoutsPerAccount }));
  }, [isLimited, t]);

  const missed = standing.id === activeId ? undefined : layouts.find(({ record }) => record.id === activeId);
  const missedName = missed?.record.name;
  const fault = missed && keptOffice(missed, team);
  useEffect(() => {
    if (missedName !== undefined && typeof fault === "string") notify.info(t(fault, { name: missedName }));
  }, [missedName, fault, t]);

  const draftTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const keepNow = useRef<() => void>(undefined);
  /** What one does is kept a second later, also if nobody ever saves it. */
  useEffect(() => {
    if (!work) return;
    const { editor, basis, idNow } = work;
    const { isOver } = standingNow();
    let seen = editor.state.draft;
    const release = officeLayouts.hold();
    const keep = () => {
      clearTimeout(draftTimer.current);
      draftTimer.current = undefined;
      // What one account does never gets to another.
      if (isOver()) return;
      const { layout, dirty } = editor.state.draft;
      const payload = dirty ? payloadOf(layout, editor.office) : undefined;
      if (payload || !dirty) officeLayouts.keepDraft(idNow(), payload && { name: layout.name, payload, basis });
    };
    const flush = () => {
      if (draftTimer.current !== undefined) keep();
    };
    keepNow.current = flush;
    const end = editor.subscribe(() => {
      if (editor.state.draft === seen) return;
      seen = editor.state.draft;
      draftTimer.current ??= setTimeout(keep, DRAFT_MS);
    });
    window.addEventListener("pagehide", flush);
    return () => {
      end();
      flush();
      release();
      window.removeEventListener("pagehide", flush);
    };
  }, [work]);

  // Whoever saves has the answer already, and whoever doesn't hears of it beside the piece.
  useEffect(() => {
    if (!editor) return undefined;
    let seen: TownLayout | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      const { layout, baseLayout } = editor.state.draft;
      if (layout === seen) return;
      seen = layout;
      clearTimeout(timer);
      if (layout === baseLayout) return;
      timer = setTimeout(() => {
        void newlyUnreachable(layout, baseLayout, editor.office.stationCount, catalog).then(([issue]) =>
          editor.tellFault(layout, issue?.code === "unreachable" ? issue : null),
        );
      }, WAYS_MS);
    };
    look();
    const end = editor.subscribe(look);
    return () => {
      clearTimeout(timer);
      end();
    };
  }, [editor]);

  const begin = useCallback(
    (layout: TownLayout, change?: (draft: TownLayoutDraft) => TownLayoutDraft, basis?: string) => {
      // Whoever changes what comes with the house gets an office of their own, unless it is theirs to change.
      const base =
        layout.kind === "system" && !placeOf(layout.id) ? { ...layout, name: untaken(t("ownName")) } : layout;
      const draft = createTownLayoutDraft(base);
      const office = { catalog, ...team, limits: sizeLimitsOf(layout, team) };
      const isActive = officeLayouts.get().activeId === layout.id;
      const place = placeOf(layout.id);
      setTrying(false);
      setWork({
        editor: new LayoutEditor(change ? change(draft) : draft, office),
        basis: basis ?? (place && workKey(place.record)),
        idNow: () => (isActive ? officeLayouts.get().activeId : layout.id),
      });
    },
    [team, t],
  );

  /** An office with what somebody has left unsaved in it. */
  const open = useCallback(
    (office: TownLayout) => {
      const left = draftOf(officeLayouts.get(), office.id);
      const resumed =
        left &&
        officeFromRecord(
          {
            id: office.id,
            name: left.name,
            payload: left.payload,
            is_system: false,
            is_default: false,
            deletable: true,
            editable: true,
            schema_version: 1,
            revision: Math.max(1, office.revision),
            created_at: left.savedAt,
            updated_at: left.savedAt,
          },
          team,
        );
      // Whatever one did now would take its place.
      if (typeof resumed === "string") notify.info(t("draftAside", { name: officeLayouts.setAside(left!) }));
      if (typeof resumed !== "object") return begin(office);
      const { objects, rugs, bounds, name } = resumed;
      begin(
        office,
        (draft) => ({ ...draft, layout: { ...draft.layout, objects, rugs, bounds, name }, dirty: true }),
        left?.basis,
      );
      notify.info(t("resumed"));
    },
    [begin, team, t],
  );
  const edit = () => open(standing);
  const openActive = () => {
    const now = officeLayouts.get();
    open(officeOf(now.activeId, now, team));
  };

  /** What isn't thrown away waits as a draft. */
  const end = ({ isForgotten = false } = {}): void => {
    keepNow.current?.();
    if (work && isForgotten) officeLayouts.keepDraft(work.idNow(), undefined);
    setWork(null);
    setTrying(false);
  };

  const save = async (): Promise<boolean> => {
    if (!work || isSaving) return false;
    const { editor, basis, idNow } = work;
    const { isOver } = standingNow();
    editor.cancel();
    const { draft } = editor.state;
    const { layout, baseLayout } = draft;
    const payload = payloadOf(layout, editor.office);
    if (!payload) {
      editor.refuse({ code: "furniture-limit" });
      return false;
    }
    setSaving(true);
    const [issue] = await newlyUnreachable(layout, baseLayout, stationCount, catalog);
    setSaving(false);
    if (isOver()) return false;
    // Somebody has gone on meanwhile: that belongs to it.
    if (editor.state.draft !== draft) return save();
    if (issue) {
      editor.refuse({ issue });
      return false;
    }
    const edited = idNow();
    const id = placeOf(edited)?.record.id;
    const saved = officeLayouts.save({
      id,
      name: id === undefined ? untaken(layout.name) : layout.name,
      payload,
      sourceId: sourceOf(baseLayout),
      basis,
    });
    if (saved === undefined) {
      editor.refuse({ code: "layout-limit" });
      return false;
    }
    officeLayouts.keepDraft(edited, undefined);
    end({ isForgotten: true });
    notify.success(t(isOnline() ? "saved" : "savedHere"));
    return true;
  };

  const choose = (id: string) => {
    // Opened anew, the one that stands here would forget what can be undone.
    if (id === (activeId || standing.id)) return;
    keepNow.current?.();
    officeLayouts.activate(id);
    if (editor) openActive();
  };
  /** Another office of one's own, from what stands here or from an empty room. */
  const add = (kind: "copy" | "empty"): void => {
    keepNow.current?.();
    const from = editor?.layout ?? standing;
    const isEmpty = kind === "empty";
    const plain = createTownLayoutDraft(isEmpty ? townDefaultLayoutV1(stationCount) : from);
    const cleared = isEmpty ? applyTownLayoutCommand(plain, { type: "clear-editable" }, catalog) : undefined;
    const layout = cleared?.ok ? cleared.draft.layout : plain.layout;
    const name = untaken(isEmpty ? t("emptyName") : from.name);
    const payload = payloadOf(layout, team);
    const saved = payload && officeLayouts.save({ id: undefined, name, payload, sourceId: sourceOf(from) });
    if (saved === undefined) editor?.refuse({ code: payload ? "layout-limit" : "furniture-limit" });
    else begin(officeOf(saved, officeLayouts.get(), team));
  };
  /** The one that stands here, by the id that it has now: the cloud may have given it another one a moment ago. */
  const remove = (): void => {
    keepNow.current?.();
    officeLayouts.remove(officeLayouts.get().activeId);
    openActive();
  };

  return {
    shelf,
    editor,
    isTrying,
    isSaving,
    /** What people live in now. */
    layout: editor && isTrying ? editor.layout : standing,
    stationCount,
    edit,
    end,
    save,
    choose,
    add,
    remove,
    /** The system's own office, which this account may change: its name and size stay. */
    isHouse: work !== null && placeOf(work.idNow())?.record.is_system === true,
    /** Why one can't live in it now. */
    faultOf: (kept: KeptLayout): OfficeFault | undefined => {
      const office = keptOffice(kept, team);
      return typeof office === "string" ? office : undefined;
    },
    setTrying: (isOn: boolean) => {
      editor?.cancel();
      editor?.select(null);
      setTrying(isOn);
    },
  };
}
export type Furnishing = ReturnType<typeof useFurnishing>;
