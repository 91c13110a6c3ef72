import { Component, type ReactNode, Suspense, useMemo } from "react";
import type { ChatAttachment, Message } from "#src/utils/chat/timeline/records.ts";
import { dedupedAttachments } from "#src/utils/chat-text/produced-files-view.ts";
import { AttachmentFallback } from "./fallback.tsx";
import { resolveAttachmentRenderer } from "./registry.ts";
import type { AttachmentRendererProps } from "./renderer.ts";

type AttachmentSlotProps = Omit<AttachmentRendererProps, "attachment" | "turnId"> & {
  message: Message;
  /** Shown elsewhere in the message. */
  excludeIds?: ReadonlySet<string> | undefined;
};

/** The structured attachments of a reply, each as its card, one below the other. */
export function AttachmentSlot({ message, excludeIds, ...shared }: AttachmentSlotProps) {
  const { chatAttachments, turnId } = message;
  const attachments = useMemo(() => dedupedAttachments(chatAttachments), [chatAttachments]);
  return attachments
    .filter(({ id }) => !excludeIds?.has(id))
    .map((attachment) => (
      <CardBoundary key={attachment.id} attachment={attachment}>
        <Attachment attachment={attachment} turnId={turnId} {...shared} />
      </CardBoundary>
    ));
}

function Attachment(props: AttachmentRendererProps) {
  const { attachment } = props;
  const Card = resolveAttachmentRenderer(attachment)?.Component;
  if (!Card) {
    warnUnknownKindOnce(attachment);
    return <AttachmentFallback attachment={attachment} />;
  }
  return (
    <Suspense>
      <Card {...props} />
    </Suspense>
  );
}

const unknownKinds = new Set<string>();
function warnUnknownKindOnce({ kind, v }: ChatAttachment): void {
  const name = `${kind} ${v}`.slice(0, 200);
  if (unknownKinds.has(name) || unknownKinds.size >= 100) return;
  unknownKinds.add(name);
  console.warn(`[chat] no card for attachments of this kind and version: ${name}`);
}

type BoundaryProps = { attachment: ChatAttachment; children: ReactNode };
type BoundaryState = { tried?: ChatAttachment; isBroken: boolean };

/** Keeps what can't be drawn from taking the reply with it. A newer copy of the attachment is tried again. */
class CardBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { isBroken: false };
  static getDerivedStateFromProps = ({ attachment }: BoundaryProps, { tried }: BoundaryState): BoundaryState | null =>
    attachment === tried ? null : { tried: attachment, isBroken: false };
  static getDerivedStateFromError = (): Partial<BoundaryState> => ({ isBroken: true });
  override componentDidCatch(error: unknown) {
    console.warn("[chat] an attachment can't be drawn, so its text stands in its place", error);
  }
  override render() {
    const { attachment, children } = this.props;
    return this.state.isBroken ? <AttachmentFallback attachment={attachment} /> : children;
  }
}
