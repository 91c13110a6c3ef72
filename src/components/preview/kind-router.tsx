import { Component, type ReactNode } from "react";
import { AudioPreview, VideoPreview } from "./kinds/player-previews.tsx";
import { ImagePreview } from "./kinds/image-preview.tsx";
import type { KindInputs } from "./kinds/kind-inputs.ts";
import { MarkdownPreview } from "./kinds/markdown-preview.tsx";
import { PagePreview } from "./kinds/page-preview.tsx";
import { TextPreview } from "./kinds/text-preview.tsx";
import { resolveKind } from "./resolve-kind.ts";
import { UnsupportedPreview } from "./unsupported-preview.tsx";

const VIEWS = {
  text: TextPreview,
  markdown: MarkdownPreview,
  page: PagePreview,
  image: ImagePreview,
  video: VideoPreview,
  audio: AudioPreview,
};

/** The view of the file's kind. What can't be drawn can still be downloaded. */
export function KindRouter(file: KindInputs) {
  const kind = resolveKind(file);
  const View = kind ? VIEWS[kind] : UnsupportedPreview;
  return (
    <KindErrorBoundary fallback={<UnsupportedPreview {...file} />}>
      <View {...file} />
    </KindErrorBoundary>
  );
}

class KindErrorBoundary extends Component<{ fallback: ReactNode; children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };
  static getDerivedStateFromError = () => ({ hasFailed: true });
  override componentDidCatch(error: unknown) {
    console.warn("[preview] kind render error:", error);
  }
  override render() {
    return this.state.hasFailed ? this.props.fallback : this.props.children;
  }
}
