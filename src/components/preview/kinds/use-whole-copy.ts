import { useEffect, useEffectEvent, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { tellWaiting } from "#src/utils/tell-waiting.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { isAllMarked } from "./all-marked.ts";

const RUNNING = "whole-copy";

/** Where a page can't reach the clipboard by itself, copying marks another text, and nothing would be marked after it. */
async function keepingMarks<Result>(work: () => Promise<Result>): Promise<Result> {
  const marked = getSelection();
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = marked ?? {};
  const result = await work();
  if (marked?.isCollapsed && anchorNode?.isConnected && focusNode?.isConnected)
    marked.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  return result;
}

type MarkedFile = {
  /** More of it can still be read. */
  isComing: boolean;
  /** What to say when the file has more than can be had here. */
  partly: string | undefined;
  /** Undefined once it can't be told any more. */
  text: () => string | undefined;
};

/**
 * Copies a file that is marked as a whole only once all of it is there, and says so when that can't be had. Whoever shows
 * the file reads on while this is true. It stands before what copies from the part that is there already.
 */
export function useWholeCopy(preview: Element | null, { isComing, partly, text }: MarkedFile): boolean {
  const { t } = useTranslation(["content", "common"]);
  const [isAwaited, setAwaited] = useState(false);
  // It may come while the user is in another program, and is to be read afterwards.
  const tellFailure = () => tellWaiting("error", () => t("wholeCopy.failed"), { id: "whole-copy" });

  const onCopy = useEffectEvent((event: ClipboardEvent) => {
    // The page itself only asks what a copy would hold, and can't wait.
    if (!event.isTrusted || event.defaultPrevented) return;
    const isWhole = isAllMarked(preview);
    // Whatever else is copied meanwhile is what the user wants.
    setAwaited(isWhole && isComing);
    if (isWhole && isComing) event.preventDefault();
    else if (isWhole && partly) notify.warning(partly);
  });
  useEffect(() => {
    const life = new AbortController();
    document.addEventListener("copy", (event) => onCopy(event), { signal: life.signal, capture: true });
    document.addEventListener("cut", () => setAwaited(false), { signal: life.signal });
    return () => life.abort();
  }, []);

  const write = useEffectEvent(async () => {
    const whole = text();
    return whole !== undefined && keepingMarks(() => copyTextToClipboard(whole));
  });
  const tellEnd = useEffectEvent((isCopied: boolean) => {
    if (!isCopied) tellFailure();
    else if (partly) notify.warning(partly);
    else notify.success(t("common:copied"));
  });
  useEffect(() => {
    const finish = async () => {
      const isCopied = await write();
      setAwaited(false);
      tellEnd(isCopied);
    };
    if (isAwaited && !isComing) void finish();
  }, [isAwaited, isComing]);

  const tellRunning = useEffectEvent(() => notify.loading(t("wholeCopy.running"), { id: RUNNING }));
  useEffect(() => {
    if (!isAwaited) return undefined;
    tellRunning();
    return () => notify.dismiss(RUNNING);
  }, [isAwaited]);
  const onLeave = useEffectEvent(() => isAwaited && tellFailure());
  useEffect(() => () => void onLeave(), []);
  return isAwaited;
}
