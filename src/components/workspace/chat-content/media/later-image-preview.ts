import { laterComponent } from "#src/hooks/later-module.ts";

/** Pictures over the whole window, loaded when somebody first looks at one. */
export const ImagePreviewModal = laterComponent(
  async () => (await import("./image-preview-modal.tsx")).ImagePreviewModal,
);
