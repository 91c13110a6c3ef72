import { Paperclip } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Scope } from "#shared/scope.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { listen } from "#src/services/page/listen.ts";
import { attachContextTargets } from "#src/stores/context-chat/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { hearOfDrags, isContextTreeDrag, readContextTreeDrag } from "../operations/drag-data.ts";
import { thumbnailUrl } from "./thumbnail-url.ts";

/** Entries of the library may be dropped anywhere on a chat. They go into its composer. */
export function LibraryDrop({ composer }: { composer: string | undefined }) {
  const marker = useRef<HTMLDivElement>(null);
  const [isOver, setOver] = useState(false);
  const onDrag = useEffectEvent((event: DragEvent, panel: HTMLElement) => {
    const { type, dataTransfer, relatedTarget } = event;
    if (type === "dragleave") {
      if (!(relatedTarget instanceof Node && panel.contains(relatedTarget))) setOver(false);
      return;
    }
    if (!composer || !dataTransfer || !isContextTreeDrag(dataTransfer)) return;
    event.preventDefault();
    dataTransfer.dropEffect = "copy";
    setOver(type === "dragover");
    if (type !== "drop") return;
    const dragged = readContextTreeDrag(dataTransfer, useConnectionStore.getState().result?.deviceSn ?? null);
    if (dragged) attachContextTargets(composer, dragged.items, thumbnailUrl);
  });
  useEffect(() => {
    const panel = marker.current?.closest<HTMLElement>("[data-chat-panel]");
    if (!panel) return;
    const life = new Scope();
    life.add(hearOfDrags());
    for (const type of ["dragover", "dragleave", "drop"] as const)
      listen(life, panel, type, (event) => onDrag(event, panel));
    // Given up with Escape while it is over the chat.
    listen(life, window, "dragend", () => setOver(false));
    return () => life.end();
  }, []);
  return (
    <div ref={marker} className="contents">
      {isOver && <ContextChatDropHint />}
    </div>
  );
}

export function ContextChatDropHint() {
  const { t } = useTranslation("content");
  return (
    <div className="motion-fade pointer-events-none absolute inset-0 z-10 grid place-items-center bg-surface/70 p-6">
      <p className="flex items-center gap-2 rounded-card border border-dashed border-line-strong bg-elevated px-5 py-4 text-small text-primary">
        <Paperclip className="size-4 text-rest" strokeWidth={1.75} aria-hidden />
        {t("contextLibrary.chat.dropHint")}
      </p>
    </div>
  );
}
