import { DrawingFrame } from "../device-picture.tsx";
import type { KindInputs } from "./kind-inputs.ts";
import { useWholeFile, WholeFileState } from "./whole-file/whole-file.tsx";

const LARGEST_DRAWING = 32 * 1024 * 1024;

const open = (bytes: Uint8Array) => {
  if (!bytes.length) throw new Error("an empty drawing");
  return bytes;
};

export function DrawingPreview(file: KindInputs) {
  const { content, failure, progress, tryAgain } = useWholeFile(file, LARGEST_DRAWING, open);
  if (!content) return <WholeFileState file={file} failure={failure} progress={progress} onRetry={tryAgain} />;
  return (
    <div className="size-full p-6">
      <DrawingFrame title={file.filename} svg={content} />
    </div>
  );
}
