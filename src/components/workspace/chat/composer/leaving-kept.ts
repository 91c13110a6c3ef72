import { Scope } from "#shared/scope.ts";
import { captureDraftScope, getDraft, isDraftScopeActive, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { joinTexts } from "#src/stores/chat/drafts/merge.ts";
import { pause } from "#src/utils/pause.ts";
import { standOpen, tellsWhatIsOpen, whenClosed, WINDOW } from "#src/stores/chat/kept/open-windows.ts";

/**
 * A message on its way is kept beside the draft of its composer, in an entry that only its own window changes: all
 * windows write into the draft meanwhile. When that window has gone, the text stands in its composer again.
 */
const entryOf = (name: string) => {
  const [composer = "", window, number] = name.split("\n");
  return window && number ? { composer, window } : undefined;
};

const put = (...draft: Parameters<ReturnType<typeof useDraftStore.getState>["setDraft"]>) =>
  useDraftStore.getState().setDraft(...draft);

/** By then all windows have heard of a draft. */
const HEARD_MS = 1000;

const life = new Scope();
let count = 0;

/** The result lets go of it. It answers false when the text belongs to a device that isn't shown any more. */
export function keepLeaving(composer: string, text: string): (arrived: boolean) => boolean {
  if (count === 0) standOpen(life);
  const scope = captureDraftScope();
  const name = [composer, WINDOW, ++count].join("\n");
  const isKept = put(name, text, scope);
  return (arrived) => {
    if (!isKept) return true;
    const isHere = isDraftScopeActive(scope);
    if (!arrived && !isHere) put(composer, joinTexts([text, getDraft(composer, scope)]), scope);
    put(name, "", scope);
    return isHere;
  };
}

/** Takes what closed windows were sending back into its composers. Runs once in every page. */
export function takeBackLeaving(): void {
  if (!tellsWhatIsOpen()) return;
  const takeBack = async (window: string) => {
    const { draftsByConv } = useDraftStore.getState();
    for (const [name, text] of Object.entries(draftsByConv)) {
      const entry = entryOf(name);
      if (entry?.window !== window) continue;
      put(entry.composer, joinTexts([text, getDraft(entry.composer)]));
      put(name, "");
    }
    // The next window that has waited for this must have heard of it.
    await pause(HEARD_MS);
  };
  const watched = new Set([WINDOW]);
  const watch = () => {
    for (const name of Object.keys(useDraftStore.getState().draftsByConv)) {
      const window = entryOf(name)?.window;
      if (!window || watched.has(window)) continue;
      watched.add(window);
      // Its last words may come to light later than its end.
      const again = () => void watched.delete(window);
      whenClosed(window, () => takeBack(window)).then(again, again);
    }
  };
  useDraftStore.subscribe(watch);
  watch();
}
