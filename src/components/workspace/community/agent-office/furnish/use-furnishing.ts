import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/furnishing.ts";
import { getSessionEpoch } from "#src/utils/session/index.ts";
import { OFFICE_FURNITURE_CATALOG, townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { isOfficeLayoutPayload } from "../application/layout-wire.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import { officeStationCountForAgents } from "../domain/personalities.ts";
import { applyTownLayoutCommand, createTownLayoutDraft, type TownLayoutDraft } from "../editing/draft.ts";
import { LayoutEditor } from "../editing/layout-editor.ts";
import { isSystemLayoutId, officeFromRecord, officeOf, payloadOf, sizeLimitsOf } from "../layouts/furnished.ts";
import { officeLayouts } from "../layouts/office-layouts.ts";
import { newlyUnreachable } from "../layouts/unreachable.ts";

const catalog = OFFICE_FURNITURE_CATALOG;
const DRAFT_MS = 1000;

/** The office that stands, and the work on it. */
export function useFurnishing(agents: readonly OfficeAgent[]) {
  const { t } = useTranslation("furnishing");
  const shelf = useSyncExternalStore(officeLayouts.subscribe, officeLayouts.get);
  const stationCount = officeStationCountForAgents(agents);
  const agentCount = agents.length;
  const team = useMemo(() => ({ stationCount, agentCount }), [stationCount, agentCount]);
  const { activeId, layouts } = shelf;
  const record = layouts.find((kept) => kept.record.id === activeId)?.record;
  const standing = useMemo(
    () => officeOf(activeId, { layouts: record ? [{ record, isUnsent: false, isNew: false }] : [] }, team),
    [activeId, record, team],
  );
  const [editor, setEditor] = useState<LayoutEditor | null>(null);
  const [isTrying, setTrying] = useState(false);
  const [isSaving, setSaving] = useState(false);
  const draftKey = activeId || standing.id;

  useEffect(() => {
    for (const name of shelf.copies) notify.info(t("copies", { name }));
    if (shelf.copies.length) officeLayouts.forgetCopies();
  }, [shelf.copies, t]);

  const cramped = record && standing.id !== record.id ? record.name : undefined;
  useEffect(() => {
    if (cramped !== undefined) notify.info(t("cramped", { name: cramped }));
  }, [cramped, t]);

  const draftTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const keepNow = useRef<() => void>(undefined);
  /** What one does is kept a second later, also if nobody ever saves it. */
  useEffect(() => {
    if (!editor) return;
    const epoch = getSessionEpoch();
    let seen = editor.state.draft;
    const release = officeLayouts.hold();
    const keep = () => {
      clearTimeout(draftTimer.current);
      draftTimer.current = undefined;
      // What one account does never gets to another.
      if (getSessionEpoch() !== epoch) return;
      const { layout, dirty } = editor.state.draft;
      const { activeId: id } = officeLayouts.get();
      officeLayouts.keepDraft(
        id || layout.id,
        dirty ? { name: layout.name, payload: payloadOf(layout, editor.office) } : undefined,
      );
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
  }, [editor]);

  const begin = useCallback(
    (layout: TownLayout, change?: (draft: TownLayoutDraft) => TownLayoutDraft) => {
      // Whoever changes what comes with the house gets an office of their own.
      const base = isSystemLayoutId(layout.id) ? { ...layout, name: t("ownName") } : layout;
      const draft = createTownLayoutDraft(base);
      const office = { catalog, ...team, limits: sizeLimitsOf(team) };
      setTrying(false);
      setEditor(new LayoutEditor(change ? change(draft) : draft, office));
    },
    [team, t],
  );

  /** An office with what somebody has left unsaved in it. */
  const open = useCallback(
    (office: TownLayout, key: string) => {
      const left = officeLayouts.get().drafts.find(({ of }) => of === key);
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
      begin(office, (draft) => {
        if (!resumed) return draft;
        const { objects, rugs, bounds, name } = resumed;
        return { ...draft, layout: { ...draft.layout, objects, rugs, bounds, name }, dirty: true };
      });
      if (resumed) notify.info(t("resumed"));
    },
    [begin, team, t],
  );
  const edit = () => open(standing, draftKey);
  const openActive = () => {
    const now = officeLayouts.get();
    const office = officeOf(now.activeId, now, team);
    open(office, now.activeId || office.id);
  };

  /** What isn't thrown away waits as a draft. */
  const end = ({ isForgotten = false } = {}): void => {
    keepNow.current?.();
    if (editor && isForgotten) officeLayouts.keepDraft(officeLayouts.get().activeId || editor.layout.id, undefined);
    setEditor(null);
    setTrying(false);
  };

  const save = async (): Promise<boolean> => {
    if (!editor || isSaving) return false;
    const epoch = getSessionEpoch();
    editor.cancel();
    const { draft } = editor.state;
    const { layout, baseLayout } = draft;
    const payload = payloadOf(layout, editor.office);
    if (!isOfficeLayoutPayload(payload)) {
      editor.refuse({ code: "furniture-limit" });
      return false;
    }
    setSaving(true);
    const [issue] = await newlyUnreachable(layout, baseLayout, stationCount, catalog).catch(() => []);
    setSaving(false);
    if (getSessionEpoch() !== epoch) return false;
    // Somebody has gone on meanwhile: that belongs to it.
    if (editor.state.draft !== draft) return save();
    if (issue) {
      editor.refuse({ issue });
      return false;
    }
    // It may have got its id from the cloud since.
    const now = officeLayouts.get();
    const own = now.layouts.find((one) => one.record.id === now.activeId)?.record;
    const saved = officeLayouts.save({
      id: own?.id,
      name: layout.name,
      payload,
      sourceId: own?.source_layout_id ?? baseLayout.id,
    });
    if (saved === undefined) {
      editor.refuse({ code: "layout-limit" });
      return false;
    }
    officeLayouts.keepDraft(now.activeId || standing.id, undefined);
    end({ isForgotten: true });
    notify.success(t(navigator.onLine ? "saved" : "savedHere"));
    return true;
  };

  const choose = (id: string) => {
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
    const wished = isEmpty ? t("emptyName") : from.name;
    const isTaken = layouts.some(({ record: { name } }) => name === wished);
    const name = isTaken ? officeLayouts.freeName(wished) : wished;
    const sourceId = from.sourceLayoutId ?? (isSystemLayoutId(from.id) ? from.id : townDefaultLayoutV1(6).id);
    const saved = officeLayouts.save({ id: undefined, name, payload: payloadOf(layout, team), sourceId });
    if (saved === undefined) editor?.refuse({ code: "layout-limit" });
    else begin(officeOf(saved, officeLayouts.get(), team));
  };
  const remove = (id: string): void => {
    keepNow.current?.();
    officeLayouts.remove(id);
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
    setTrying: (isOn: boolean) => {
      editor?.cancel();
      editor?.select(null);
      setTrying(isOn);
    },
  };
}
export type Furnishing = ReturnType<typeof useFurnishing>;
