import { AppWindow } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { FilePreviewContent } from "#src/components/preview/file-preview-content.tsx";
import { openNativeFilePreview } from "#src/components/preview/native-preview.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import type { RightWorkspaceController } from "./controller.ts";
import { panelId, tabId } from "./document-tabs.tsx";
import { beginTrial } from "./trial.ts";
import { useMadeAt } from "./use-made-at.ts";

type DocumentPanelsProps = Pick<RightWorkspaceController, "documents" | "activeView" | "saveReadingPosition"> & {
  conversationId: string | null;
};

/** Nothing is read for a document before it is looked at: after a restart there may be many. */
function OnceShown({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const [wasShown, setShown] = useState(isShown);
  if (isShown && !wasShown) setShown(true);
  useEffect(() => (wasShown ? beginTrial() : undefined), [wasShown]);
  return wasShown && children;
}

/** Every open document stays as it is while another one is in front, unless its file changes. */
export function DocumentPanels(props: DocumentPanelsProps) {
  const { documents, activeView, saveReadingPosition, conversationId } = props;
  const { t } = useTranslation("chat");
  const client = useStandingLocalServerClient();
  const madeAt = useMadeAt(conversationId);
  if (!client) return null;
  const hasWindows = desktop()?.previewWindow?.supportsFilePreview === true;
  return documents.map(({ id, readingPosition, ...file }) => {
    const isActive = activeView?.type === "document" && activeView.id === id;
    return (
      <div
        key={id}
        role="tabpanel"
        id={panelId(id)}
        aria-labelledby={tabId(id)}
        hidden={!isActive}
        data-focus-home="[data-file-preview-root]"
        className="relative min-h-0 flex-1 has-[>section:focus-visible]:after:pointer-events-none has-[>section:focus-visible]:after:absolute has-[>section:focus-visible]:after:inset-0 has-[>section:focus-visible]:after:rounded-b-card has-[>section:focus-visible]:after:inset-ring-3 has-[>section:focus-visible]:after:inset-ring-ring"
      >
        <OnceShown isShown={isActive}>
          <FilePreviewContent
            {...file}
            client={client}
            madeAt={madeAt.get(id)}
            isActive={isActive}
            initialReadingPosition={readingPosition}
            onReadingPositionChange={(position) => saveReadingPosition(id, position)}
            headerActions={
              hasWindows && (
                <Button
                  variant="ghost"
                  size="toolbar-icon"
                  aria-label={t("fileRef.openInSeparateWindow")}
                  onClick={() => void openNativeFilePreview(client, file)}
                >
                  <AppWindow className="size-4" strokeWidth={1.75} aria-hidden />
                </Button>
              )
            }
          />
        </OnceShown>
      </div>
    );
  });
}
