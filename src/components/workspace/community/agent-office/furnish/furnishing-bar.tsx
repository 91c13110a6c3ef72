import {
  Ban,
  BrushCleaning,
  ChevronsUpDown,
  Copy,
  Eye,
  Minus,
  Pencil,
  Plus,
  Redo2,
  Ruler,
  SquarePlus,
  Trash2,
  Undo2,
  X,
} from "lucide-react";
import { useState } from "react";
import { AnchoredPopover } from "#src/components/ui/anchored-popover.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Dropdown, type MenuItem } from "#src/components/ui/dropdown.tsx";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { endingKey } from "#src/components/ui/ending-key.ts";
import { Input } from "#src/components/ui/input.tsx";
import { uiLocale, useTranslation } from "#src/i18n/furnishing.ts";
import { TOWN_LAYOUT_LIMITS } from "../domain/dimensions.ts";
import { townLayoutOfficeSize } from "../domain/layout-record.ts";
import type { LayoutEditor } from "../editing/layout-editor.ts";
import { systemOffices, type OfficeFault } from "../layouts/furnished.ts";
import { draftOf, ownLayouts } from "../layouts/shelf.ts";
import { useEditorState } from "./use-editor.ts";
import type { Furnishing } from "./use-furnishing.ts";

const LONGEST_NAME = 80;

interface BarProps {
  furnishing: Furnishing;
  editor: LayoutEditor;
  onClose: () => void;
}
export function FurnishingBar({ furnishing, editor, onClose }: BarProps) {
  const { t } = useTranslation("furnishing");
  const { draft } = useEditorState(editor);
  const { isTrying, isSaving, isHouse, setTrying, save } = furnishing;
  return (
    // Whoever begins without a pointer has the arrows for the furniture, and the buttons with the next Tab.
    <div
      role="group"
      aria-label={t("begin")}
      tabIndex={-1}
      data-furnishing-home=""
      className="absolute inset-x-4 top-4 z-6 flex items-center gap-1 rounded-card bg-elevated p-2 shadow-float outline-none"
    >
      <IconTooltip label={t("close")}>
        <Button size="icon-sm" variant="ghost" aria-label={t("close")} onClick={onClose}>
          <X aria-hidden />
        </Button>
      </IconTooltip>
      <OfficeMenu furnishing={furnishing} editor={editor} />
      <span className="flex-1" />
      {!isTrying && (
        <>
          {(
            [
              ["undo", Undo2, draft.undoStack.length > 0, () => editor.undo()],
              ["redo", Redo2, draft.redoStack.length > 0, () => editor.redo()],
            ] as const
          ).map(([name, Icon, isThere, act]) => (
            <IconTooltip key={name} label={t(name)}>
              <Button size="icon-sm" variant="ghost" aria-label={t(name)} disabled={!isThere} onClick={act}>
                <Icon aria-hidden />
              </Button>
            </IconTooltip>
          ))}
          <span aria-hidden className="mx-1 h-5 w-px bg-line" />
          {!isHouse && <OfficeSize editor={editor} />}
        </>
      )}
      <Button variant="outline" size="sm" onClick={() => setTrying(!isTrying)}>
        {isTrying ? <Pencil aria-hidden /> : <Eye aria-hidden />}
        {t(isTrying ? "tryEnd" : "try")}
      </Button>
      <Button size="sm" busy={isSaving} disabled={!draft.dirty} onClick={() => void save()}>
        {t("save")}
      </Button>
    </div>
  );
}

/** Which office it is, and what one can do with all of them. */
function OfficeMenu({ furnishing, editor }: Omit<BarProps, "onClose">) {
  const { t } = useTranslation("furnishing");
  const confirm = useConfirm();
  const { draft } = useEditorState(editor);
  const [isNaming, setNaming] = useState(false);
  const [isOpen, setOpen] = useState(false);
  const { shelf, isHouse, choose, add, remove, faultOf } = furnishing;
  const { activeId } = shelf;
  const layouts = ownLayouts(shelf);
  const { layout, baseLayout } = draft;
  const systemNames: Record<string, string> = t("systemNames", { returnObjects: true });
  const name = (layout.name === baseLayout.name ? systemNames[layout.id] : undefined) ?? layout.name;
  const own = layouts.find(({ record }) => record.id === activeId);
  const isFull = layouts.length >= TOWN_LAYOUT_LIMITS.customLayoutsPerAccount;
  if (isNaming)
    return (
      <Input
        ref={(input) => input?.focus()}
        aria-label={t("name")}
        defaultValue={name}
        maxLength={LONGEST_NAME}
        className="w-56"
        onFocus={({ currentTarget }) => currentTarget.select()}
        onBlur={({ currentTarget }) => {
          const wished = currentTarget.value.trim();
          if (wished) editor.rename(wished);
          setNaming(false);
        }}
        onKeyDown={(event) => {
          const ending = endingKey(event);
          if (ending === "drop") event.currentTarget.value = name;
          if (ending) event.currentTarget.blur();
          event.stopPropagation();
        }}
      />
    );
  const row = (key: string, label: string, fault?: OfficeFault): MenuItem => ({
    key,
    label,
    selected: key === (activeId || layout.id),
    extra:
      fault || draftOf(shelf, key) ? (
        <span className="flex items-center gap-1 text-footnote text-secondary">
          {fault && <Ban aria-hidden className="size-3.5" />}
          {t(fault ? `fault.${fault}` : "unsaved")}
        </span>
      ) : undefined,
    onClick: () => choose(key),
  });
  const why = (isOff: boolean, text: string) => ({
    disabled: isOff,
    extra: isOff ? <span className="text-footnote">{text}</span> : undefined,
  });
  const most = TOWN_LAYOUT_LIMITS.customLayoutsPerAccount;
  const more = why(isFull, t("whyFull", { most }));
  const items: MenuItem[] = [
    // To know whether a large team has room takes a moment.
    ...layouts.map((kept) => ({
      ...row(kept.record.id, kept.record.name, isOpen ? faultOf(kept) : undefined),
      group: t("own"),
    })),
    ...systemOffices(shelf).map((one) => ({ ...row(one.id, systemNames[one.id] ?? one.name), group: t("system") })),
    { type: "divider", key: "line" },
    {
      key: "rename",
      label: t("rename"),
      icon: <Pencil />,
      ...why(isHouse, t("whyKept")),
      onClick: () => setNaming(true),
    },
    { key: "copy", label: t("copy"), icon: <Copy />, ...more, onClick: () => add("copy") },
    { key: "empty", label: t("empty"), icon: <SquarePlus />, ...more, onClick: () => add("empty") },
    { key: "clear", label: t("clear"), icon: <BrushCleaning />, onClick: () => editor.clear() },
    {
      key: "remove",
      label: t("remove"),
      icon: <Trash2 />,
      danger: true,
      ...why(!own, t("whyKept")),
      onClick: () => {
        const ask = async () => {
          const isSure = await confirm({
            title: t("removeTitle", { name: own?.record.name }),
            description: t("removeText"),
            confirmLabel: t("removeYes"),
            tone: "destructive",
          });
          if (isSure) remove();
        };
        void ask();
      },
    },
  ];
  return (
    <Dropdown items={items} onSelect={() => undefined} onOpenChange={setOpen} menuSemantics>
      <Button variant="ghost" size="sm" aria-label={`${t("choose")}: ${name}`}>
        <span className="max-w-56 truncate font-semibold">{name}</span>
        <ChevronsUpDown aria-hidden className="text-secondary" />
      </Button>
    </Dropdown>
  );
}

function OfficeSize({ editor }: { editor: LayoutEditor }) {
  const { t } = useTranslation("furnishing");
  const [isOpen, setOpen] = useState(false);
  const { draft } = useEditorState(editor);
  const size = townLayoutOfficeSize(draft.layout);
  const { minimum, maximum, step } = editor.office.limits;
  const metres = (value: number) => value.toLocaleString(uiLocale(), { maximumFractionDigits: 1 });
  const shown = { width: metres(size.width), depth: metres(size.depth) };
  return (
    <AnchoredPopover
      open={isOpen}
      onOpenChange={setOpen}
      placement="bottomRight"
      trigger={
        <Button variant="ghost" size="sm" aria-label={t("size", shown)} onClick={() => setOpen(!isOpen)}>
          <Ruler aria-hidden />
          {t("metres", shown)}
        </Button>
      }
    >
      <div className="flex flex-col gap-2 p-3">
        {(["width", "depth"] as const).map((side) => (
          <div key={side} role="group" aria-label={t(side)} className="flex items-center gap-1 text-footnote">
            <span className="w-20 text-secondary">{t(side)}</span>
            {([-1, 1] as const).map((direction) => {
              const isLast =
                direction < 0 ? size[side] <= minimum[side] + step / 100 : size[side] >= maximum[side] - step / 100;
              const label = t(direction < 0 ? "smaller" : "larger");
              const button = (
                <Button
                  key={direction}
                  size="icon-sm"
                  variant="ghost"
                  aria-label={label}
                  disabled={isLast}
                  onClick={() => editor.resizeOffice({ ...size, [side]: size[side] + direction * step })}
                >
                  {direction < 0 ? <Minus aria-hidden /> : <Plus aria-hidden />}
                </Button>
              );
              return direction < 0
                ? [
                    button,
                    <span key="value" className="w-14 text-center font-medium tabular-nums">
                      {metres(size[side])}
                    </span>,
                  ]
                : button;
            })}
          </div>
        ))}
      </div>
    </AnchoredPopover>
  );
}
