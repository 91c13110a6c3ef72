import { RotateCcw, X } from "lucide-react";
import { useEffect, useId, useRef } from "react";
import { sameBinding } from "#shared/shortcut-binding.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import {
  getDefaultShortcutBinding,
  type ShortcutAction,
  shortcutLabelKey,
  useShortcutStore,
} from "#src/stores/shortcuts/index.ts";
import { useSettingsNav, useSettingsSearch } from "../settings/use-settings-nav.ts";
import { Keycaps } from "./keycaps.tsx";
import { useShortcutEditor } from "./use-shortcut-editor.ts";

/** Which keys do what, and how to change that. */
export function ShortcutSettingsPage() {
  const { t } = useTranslation("profile");
  const { back } = useSettingsNav();
  const { componentId } = useSettingsSearch();
  const confirm = useConfirm();
  const editor = useShortcutEditor();
  const restoreAll = async () => {
    const isSure = await confirm({
      title: t("shortcuts.restoreAllTitle"),
      description: t("shortcuts.restoreAllText"),
      confirmLabel: t("shortcuts.restoreAll"),
      cancelLabel: t("shortcuts.keep"),
    });
    if (isSure) await editor.restoreDefaults();
  };
  return (
    <SubViewLayout title={t("shortcuts.title")} onBack={() => back("settings")}>
      <InfoPanel>
        {editor.available.map((id) => (
          <ShortcutRow key={id} id={id} editor={editor} isWanted={id === componentId} />
        ))}
      </InfoPanel>
      <GhostButton className="self-start" onClick={() => void restoreAll()}>
        {t("shortcuts.restoreAll")}
      </GhostButton>
    </SubViewLayout>
  );
}

type ShortcutRowProps = {
  id: ShortcutAction;
  editor: ReturnType<typeof useShortcutEditor>;
  /** The page was opened for this one. */
  isWanted: boolean;
};

function ShortcutRow({ id, editor, isWanted }: ShortcutRowProps) {
  const { t } = useTranslation("profile");
  const binding = useShortcutStore((state) => state.getBinding(id));
  const isRecording = editor.recorded === id;
  const { feedback } = editor;
  const row = useRef<HTMLDivElement>(null);
  const keys = useRef<HTMLButtonElement>(null);
  const keysId = useId();
  useEffect(() => {
    if (isWanted) row.current?.scrollIntoView({ block: "center" });
  }, [isWanted]);
  const label = t(shortcutLabelKey(id));
  const isDefault = sameBinding(binding, getDefaultShortcutBinding(id));
  // The pressed button goes with what it has done.
  const change = (changed: Promise<void>) => {
    keys.current?.focus();
    void changed;
  };
  return (
    <div ref={row} className="group/row border-b border-line last:border-b-0">
      <ProfileSettingRow
        label={label}
        status={feedback?.actionId === id ? feedback.message : undefined}
        statusTone={feedback?.tone ?? "muted"}
        statusRole="status"
        control={
          <div className="relative flex items-center gap-3">
            {/* In a small window the keys have no room to spare beside their name. */}
            <span className="flex bg-surface shown-near transition-opacity group-focus-within/row:opacity-100 group-hover/row:opacity-100 max-md:absolute max-md:right-full">
              {!isDefault && (
                <IconButton
                  label={t("shortcuts.restore", { action: label })}
                  onClick={() => change(editor.restoreBinding(id))}
                >
                  <RotateCcw aria-hidden />
                </IconButton>
              )}
              {binding && (
                <IconButton
                  label={t("shortcuts.clear", { action: label })}
                  onClick={() => change(editor.clearBinding(id))}
                >
                  <X aria-hidden />
                </IconButton>
              )}
            </span>
            <button
              ref={keys}
              type="button"
              aria-label={t("shortcuts.change", { action: label })}
              aria-describedby={keysId}
              aria-pressed={isRecording}
              className="-mr-2 flex min-h-8 min-w-28 cursor-pointer max-md:min-w-16 items-center justify-end rounded-control px-2 transition-colors hover:bg-fill aria-pressed:justify-center aria-pressed:bg-fill"
              onClick={() => (isRecording ? editor.stopRecording() : editor.startRecording(id))}
              onBlur={() => isRecording && editor.stopRecording()}
            >
              <span id={keysId}>
                {isRecording ? (
                  <span className="text-footnote text-secondary">{t("shortcuts.press")}</span>
                ) : (
                  <Keycaps binding={binding} unassigned={t("shortcutActions.unassigned")} />
                )}
              </span>
            </button>
          </div>
        }
      />
    </div>
  );
}
