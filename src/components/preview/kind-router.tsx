import { Component, type ComponentType, type ReactNode } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { ImagePreview } from "./kinds/image-preview.tsx";
import type { KindInputs } from "./kinds/kind-inputs.ts";
import { MarkdownPreview } from "./kinds/markdown-preview.tsx";
import { AudioPreview, VideoPreview } from "./kinds/player-previews.tsx";
import { TextPreview } from "./kinds/text-preview.tsx";
import { type PreviewKind, resolveKind } from "./resolve-kind.ts";
import { UnsupportedPreview } from "./unsupported-preview.tsx";

/** What is heavy comes with the first file that needs it. */
const VIEWS: Record<PreviewKind, ComponentType<KindInputs>> = {
  text: TextPreview,
  markdown: MarkdownPreview,
  page: laterComponent(async () => (await import("./kinds/page/page-preview.tsx")).PagePreview),
  image: ImagePreview,
  video: VideoPreview,
  audio: AudioPreview,
  table: laterComponent(async () => (await import("./kinds/table/table-preview.tsx")).TablePreview),
  pdf: laterComponent(async () => (await import("./kinds/pdf/pdf-preview.tsx")).PdfPreview),
  docx: laterComponent(async () => (await import("./kinds/word/word-preview.tsx")).WordPreview),
  workbook: laterComponent(async () => (await import("./kinds/workbook/workbook-preview.tsx")).WorkbookPreview),
  deck: laterComponent(async () => (await import("./kinds/deck/deck-preview.tsx")).DeckPreview),
};

/** The view of the file's kind. What can't be drawn can still be downloaded. */
export function KindRouter(file: KindInputs) {
  const kind = resolveKind(file);
  const View = kind ? VIEWS[kind] : UnsupportedPreview;
  const onError = () => file.find?.report({ status: "error", sections: [] });
  return (
    <KindErrorBoundary fallback={<UnsupportedPreview {...file} />} onError={onError}>
      <View {...file} />
    </KindErrorBoundary>
  );
}

type BoundaryProps = { fallback: ReactNode; onError: () => void; children: ReactNode };

class KindErrorBoundary extends Component<BoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };
  static getDerivedStateFromError = () => ({ hasFailed: true });
  override componentDidCatch(error: unknown) {
    console.warn("[preview] kind render error:", error);
    this.props.onError();
  }
  override render() {
    return this.state.hasFailed ? this.props.fallback : this.props.children;
  }
}
