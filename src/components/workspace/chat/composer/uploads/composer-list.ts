import { useChatStore } from "#src/stores/chat/store.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";

type Attachments = readonly MessageAttachment[];

/** Every composer of the window: an upload goes on while its chat isn't the one on screen. */
function changeLists(change: (list: Attachments) => Attachments): void {
  useChatStore.setState(({ pendingAttachments, composerAttachmentsByKey }) => ({
    pendingAttachments: change(pendingAttachments),
    composerAttachmentsByKey: Object.fromEntries(
      Object.entries(composerAttachmentsByKey).map(([key, list]) => [key, change(list)]),
    ),
  }));
}

const everywhere = (): Attachments => {
  const { pendingAttachments, composerAttachmentsByKey } = useChatStore.getState();
  return [...pendingAttachments, ...Object.values(composerAttachmentsByKey).flat()];
};

export const composerList = {
  find: (clientId: string): MessageAttachment | undefined => everywhere().find((one) => one.clientId === clientId),
  update: (clientId: string, changes: Partial<MessageAttachment>): void => {
    const changed = (one: MessageAttachment) => (one.clientId === clientId ? { ...one, ...changes } : one);
    changeLists((list) => (list.some((one) => one.clientId === clientId) ? list.map(changed) : list));
  },
  takeAll: (): Attachments => {
    const taken = everywhere();
    useChatStore.setState({ pendingAttachments: [], composerAttachmentsByKey: {} });
    return taken;
  },
};
