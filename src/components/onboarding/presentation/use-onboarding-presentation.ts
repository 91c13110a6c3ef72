import { useLayoutEffect } from "react";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { desktop } from "#src/utils/desktop.ts";

/** The intro fills the screen, the onboarding is a card. */
export type OnboardingPresentation = "intro" | "onboarding";

/** The newest screen that has asked for looks. An older one that goes must not take them away. */
let presentationOwner: symbol | undefined;
let hasCompacted = false;

const host = () => desktop()?.window;
/** Looks are worth no error. */
const tried = (asked: Promise<unknown> | undefined) => asked?.catch(() => {});

/**
 * Keeps the window and the page in the looks of an onboarding screen while it is mounted, and then hands both back to
 * the workspace. With `preserveWorkspace` the screen lies in the workspace window, which `compactWorkspace` shrinks to
 * a card meanwhile.
 */
export function useOnboardingPresentation(
  presentation: OnboardingPresentation,
  preserveWorkspace = false,
  compactWorkspace = false,
): void {
  useLayoutEffect(() => {
    const owner = Symbol(presentation);
    presentationOwner = owner;
    const isOwner = () => presentationOwner === owner;
    const life = new Scope();
    if (preserveWorkspace) {
      showWorkspace();
      if (compactWorkspace) compact(isOwner, life);
      else restore();
    } else {
      restore();
      present(presentation, isOwner, life);
    }
    return () => life.end();
  }, [presentation, preserveWorkspace, compactWorkspace]);
}

/** Tells the host as soon as the workspace is there to be seen. */
export const useWorkspacePresentation = (): void => useLayoutEffect(showWorkspace, []);

/** Waits for the screen that may take this one's place in the same update. */
const unlessReplaced = (isOwner: () => boolean, work: () => void) =>
  queueMicrotask(() => {
    if (isOwner()) work();
  });

function showWorkspace(): void {
  clearOnboardingRoot(document.documentElement);
  void tried(host()?.setOnboardingPresentation?.("workspace"));
}

function compact(isOwner: () => boolean, life: Scope): void {
  hasCompacted = true;
  void tried(host()?.setGuideCompact?.(true));
  life.add(() => unlessReplaced(isOwner, restore));
}

function restore(): void {
  if (!hasCompacted) return;
  hasCompacted = false;
  void tried(host()?.setGuideCompact?.(false));
}

function present(presentation: OnboardingPresentation, isOwner: () => boolean, life: Scope): void {
  const root = document.documentElement;
  const window_ = host();
  const isCard = presentation === "onboarding";
  const hadGlass = root.dataset["onboardingGlass"] === "true";
  const drawsShadow = isCard && desktop()?.platform === "win32" && window_?.supportsOnboardingShadow === true;

  root.classList.add("desktop-onboarding-shell");
  root.style.setProperty("--onboarding-shadow-inset", "24px");
  root.style.setProperty("--onboarding-window-radius", "40px");
  Object.assign(root.dataset, {
    onboardingPresentation: presentation,
    onboardingShadow: String(drawsShadow),
    // Until the host answers, a card that follows another one keeps the looks of that.
    onboardingGlass: String(isCard && hadGlass),
  });

  const followFocus = () => (root.dataset["onboardingFocused"] = String(document.hasFocus()));
  followFocus();
  listen(life, window, "focus", followFocus);
  listen(life, window, "blur", followFocus);

  const canHaveGlass = isCard || window_?.setOnboardingIntroCard !== undefined;
  const applyGlass = (enabled: boolean) => {
    if (!life.ended && isOwner()) root.dataset["onboardingGlass"] = String(enabled && canHaveGlass);
  };
  life.add(window_?.onOnboardingGlassChanged?.(applyGlass) ?? (() => {}));
  const ask = async () => {
    await window_?.setOnboardingPresentation?.(presentation, ...(drawsShadow ? [true] : []));
    return (await window_?.isOnboardingGlassEnabled?.()) ?? false;
  };
  ask().then(applyGlass, () => applyGlass(false));

  life.add(() => unlessReplaced(isOwner, showWorkspace));
}

const marks = ["onboardingPresentation", "onboardingGlass", "onboardingShadow", "onboardingFocused"];

export function clearOnboardingRoot(root: HTMLElement): void {
  root.classList.remove("desktop-onboarding-shell");
  for (const mark of marks) delete root.dataset[mark];
  root.style.removeProperty("--onboarding-shadow-inset");
  root.style.removeProperty("--onboarding-window-radius");
}
