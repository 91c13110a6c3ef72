import { FilePreviewProvider } from "#src/components/preview/file-preview-context.ts";
import { ChatPanel, type ChatPanelProps } from "#src/components/workspace/chat/panel/chat-panel.tsx";
import { useOpenFile } from "#src/components/workspace/chat/panel/open-file.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { useBorrowedChat } from "./use-borrowed-chat.ts";

const FilePreview = laterComponent(async () => (await import("#src/components/preview/file-preview.tsx")).FilePreview);

/** A conversation outside the chat pages. It is at the front of its window while it is there. */
export function SessionChat(props: ChatPanelProps) {
  const client = useLocalServerClient();
  useBorrowedChat(props.agent.id, props.conversationId);
  const { opener, dialog, keepPlace, closeDialog } = useOpenFile(undefined);
  return (
    <FilePreviewProvider value={opener}>
      <ChatPanel {...props} />
      {dialog && client && (
        <FilePreview open client={client} {...dialog} onReadingPositionChange={keepPlace} onClose={closeDialog} />
      )}
    </FilePreviewProvider>
  );
}
