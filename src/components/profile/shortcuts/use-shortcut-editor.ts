import { useEffect, useEffectEvent, useRef, useState } from "react";
import { sameBinding, type ShortcutBinding } from "#shared/shortcut-binding.ts";
import { useShallow } from "zustand/react/shallow";
import { useTranslation } from "#src/i18n/profile.ts";
import {
  bindingOf,
  definitionOf,
  getDefaultShortcutBinding,
  type ShortcutAction,
  shortcutActions,
  shortcutLabelKey,
  useShortcutStore,
  validateBinding,
} from "#src/stores/shortcuts/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { type GlobalWrite, globalShortcuts } from "./global-shortcuts.ts";

export type ShortcutFeedback = { actionId: ShortcutAction; message: string; tone: "success" | "error" };

const actionsOf = ({ getBinding, setBinding, resetAll }: ReturnType<typeof useShortcutStore.getState>) => ({
  getBinding,
  setBinding,
  resetAll,
});

const isGlobal = (id: ShortcutAction) => definitionOf(id).scope !== "page";

/** Records, clears and restores the keys of actions, and says how it went. */
export function useShortcutEditor() {
  const { t } = useTranslation("profile");
  const [available, setAvailable] = useState<readonly ShortcutAction[]>(() =>
    shortcutActions.filter((id) => !isGlobal(id)),
  );
  const [recorded, setRecorded] = useState<ShortcutAction>();
  const [feedback, setFeedback] = useState<ShortcutFeedback>();
  const isWriting = useRef(false);
  const { getBinding, setBinding, resetAll } = useShortcutStore(useShallow(actionsOf));

  const succeed = (actionId: ShortcutAction, key: "updated" | "cleared" | "restored" | "recordingCancelled") =>
    setFeedback({ actionId, message: t(`shortcuts.${key}`), tone: "success" });
  const refuseTaken = (actionId: ShortcutAction, binding: ShortcutBinding | null) => {
    const owner = shortcutActions.find((id) => id !== actionId && sameBinding(getBinding(id), binding));
    if (!owner) return fail(actionId, "conflict");
    const message = t("shortcuts.errors.taken", { action: t(shortcutLabelKey(owner)) });
    setFeedback({ actionId, message, tone: "error" });
  };
  const fail = (actionId: ShortcutAction, code: string) => {
    const message = t(
      `shortcuts.errors.${code}` as "shortcuts.errors.invalid",
      t("shortcuts.errors.desktopSaveFailed"),
    );
    setFeedback({ actionId, message, tone: "error" });
  };

  /** Answers whether the action has these keys now. */
  const assign = (id: ShortcutAction, binding: ShortcutBinding | null): boolean => {
    try {
      if (setBinding(id, binding)) return true;
      refuseTaken(id, binding);
    } catch {
      // There is no room to keep them.
      fail(id, "desktopSaveFailed");
    }
    return false;
  };

  useEffect(() => {
    const { isOver, end } = ownLife();
    const load = async (id: ShortcutAction) => {
      const binding = await globalShortcuts[id]?.read().catch(() => undefined);
      if (isOver() || binding === undefined) return;
      show(id, binding);
      setAvailable((now) => shortcutActions.filter((action) => action === id || now.includes(action)));
    };
    for (const id of shortcutActions) void load(id);
    return end;
  }, []);

  /** Answers whether the keys are in force now. One write runs at a time; the keys before come back when it fails. */
  const write = async (id: ShortcutAction, binding: ShortcutBinding | null, before = getBinding(id)) => {
    isWriting.current = true;
    let answer: GlobalWrite | undefined;
    try {
      answer = await globalShortcuts[id]?.write(binding);
    } catch {
      answer = undefined;
    } finally {
      isWriting.current = false;
    }
    if (answer && !answer.error) {
      show(id, answer.binding);
      return true;
    }
    show(id, before);
    fail(id, answer?.error ?? "desktopSaveFailed");
    return false;
  };

  const record = async (event: KeyboardEvent) => {
    const id = recorded;
    if (!id || isComposing(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (isGlobal(id) && isWriting.current) return;
    if (event.code === "Escape" && id !== "stop-generation") {
      setRecorded(undefined);
      succeed(id, "recordingCancelled");
      return;
    }
    const binding = bindingOf(event);
    if (!binding) return;
    const fault = validateBinding(binding, definitionOf(id));
    if (fault) return fail(id, fault);
    const before = getBinding(id);
    if (!assign(id, binding) || (isGlobal(id) && !(await write(id, binding, before)))) return;
    setRecorded(undefined);
    succeed(id, "updated");
  };
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => void record(event));
  useEffect(() => {
    if (!recorded) return;
    useShortcutStore.setState({ recording: true });
    const hear = (event: KeyboardEvent) => onKeyDown(event);
    window.addEventListener("keydown", hear, true);
    return () => {
      window.removeEventListener("keydown", hear, true);
      useShortcutStore.setState({ recording: false });
    };
  }, [recorded]);

  return {
    available,
    recorded,
    feedback,
    startRecording(id: ShortcutAction) {
      setFeedback(undefined);
      setRecorded(id);
    },
    stopRecording: () => setRecorded(undefined),
    async clearBinding(id: ShortcutAction) {
      if (isWriting.current) return;
      if (!(isGlobal(id) ? await write(id, null) : assign(id, null))) return;
      succeed(id, definitionOf(id).scope === "collector-global" ? "restored" : "cleared");
    },
    async restoreBinding(id: ShortcutAction) {
      if (isWriting.current) return;
      const before = getBinding(id);
      const binding = getDefaultShortcutBinding(id);
      if (!assign(id, binding)) return;
      if (!isGlobal(id) || (await write(id, binding, before))) succeed(id, "restored");
    },
    /** The keys outside the pages first: when one of them fails, everything else stays as it was. */
    async restoreDefaults() {
      if (isWriting.current) return;
      for (const id of available.filter(isGlobal)) {
        const isOwnDefault = definitionOf(id).scope === "collector-global";
        if (!(await write(id, isOwnDefault ? null : getDefaultShortcutBinding(id)))) return;
      }
      const ofOthers = available.filter(isGlobal).map((id) => [id, getBinding(id)] as const);
      resetAll();
      for (const [id, binding] of ofOthers) show(id, binding);
      succeed("open-settings", "restored");
    },
  };
}

/** What is in force elsewhere is a fact, whatever else has the same keys. */
const show = (id: ShortcutAction, binding: ShortcutBinding | null) =>
  useShortcutStore.setState(({ chosen }) => ({ chosen: { ...chosen, [id]: binding } }));
