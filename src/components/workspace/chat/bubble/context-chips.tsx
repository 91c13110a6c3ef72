import { Crosshair, Paperclip } from "lucide-react";
import { cut } from "#shared/cut.ts";
import { isRecord } from "#shared/readers.ts";
import { t, useTranslation } from "#src/i18n/chat.ts";
import type { ChatContextEntry, Message } from "#src/utils/chat/timeline/records.ts";
import { usePrivateAgentPath } from "../private-agent-path.tsx";

type Chip = { text: string; element: boolean };

const MAX_ELEMENT_TEXT = 24;
const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

/** What went along with a message, in a few words. */
export function contextChipLabel({ kind, ref }: ChatContextEntry): Chip | undefined {
  const place = isRecord(ref) ? ref : {};
  if (kind === "app_sidebar") {
    const picked = isRecord(place["element"]) ? place["element"] : {};
    const tag = textOf(picked["tag"]);
    const text = cut(textOf(picked["text"]), MAX_ELEMENT_TEXT);
    const element = tag && `<${tag}>${text && ` "${text}"`}`;
    const label = [textOf(place["app_name"]), element].filter(Boolean).join(" · ");
    return label ? { text: label, element: element !== "" } : undefined;
  }
  if (kind === "app_creation") return { text: t("chat:createApp.button"), element: false };
  // It only names the talk that the chat goes on with.
  if (kind === "guide_ai") return undefined;
  const items = place["items"];
  if (kind === "context_library" && !(Array.isArray(items) && items.length > 0)) return undefined;
  return { text: t("chat:context.label"), element: false };
}

export function MessageContextChips({ message }: { message: Message }) {
  useTranslation("chat");
  const isBesideApp = usePrivateAgentPath() !== undefined;
  // Its files stand there themselves.
  const showsFiles = (message.attachments?.length ?? 0) > 0;
  const chips = (message.context ?? [])
    .filter(({ kind }) => kind !== "context_library" || !showsFiles)
    .flatMap((entry) => ({ kind: entry.kind, chip: contextChipLabel(entry) }))
    // Beside its app each message would name it.
    .flatMap(({ kind, chip }) => (chip && (!isBesideApp || kind !== "app_sidebar" || chip.element) ? [chip] : []));
  if (chips.length === 0) return null;
  return (
    <div data-chat-context-chips="" className="flex w-90 max-w-full flex-wrap justify-end gap-2">
      {chips.map(({ text, element }, at) => {
        const Icon = element ? Crosshair : Paperclip;
        return <MessageChip key={`${text} ${at}`} icon={<Icon aria-hidden />} label={text} />;
      })}
    </div>
  );
}

type MessageChipProps = { icon: React.ReactNode; label: string; onOpen?: (() => void) | undefined };

/** Something that hangs on a message. */
export function MessageChip({ icon, label, onOpen }: MessageChipProps) {
  const Part = onOpen ? "button" : "span";
  return (
    <Part
      {...(onOpen && { type: "button", onClick: onOpen })}
      data-chat-context-chip=""
      title={label}
      className="select-none flex h-8 max-w-60 items-center gap-2 rounded-[10px] border border-line-strong pr-3 pl-2.5 text-footnote text-secondary [&>svg]:size-3.5 [&>svg]:shrink-0 [&>svg]:stroke-[1.75] [&>svg]:text-rest [button&]:cursor-pointer [button&]:hover:bg-fill [button&]:hover:text-primary"
    >
      {icon}
      <span className="truncate">{label}</span>
    </Part>
  );
}
