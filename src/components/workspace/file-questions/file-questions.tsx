import { useEffect } from "react";
import { tidyAfterDeletion } from "#src/stores/device-files/deletion.ts";
import { useFileConflictChooserStore } from "#src/stores/device-files/name-conflicts.ts";
import { removeSceneAlbumCoversForPaths } from "#src/stores/photos/scene-covers.ts";
import { DeleteChooserDialog } from "./delete-chooser-dialog.tsx";
import { DeleteProgressModal } from "./delete-progress-modal.tsx";
import { FileConflictDialog } from "./file-conflict-dialog.tsx";

/** What is asked and told about files of the device, whatever page began it. It stands once in each window. */
export function FileQuestions() {
  useEffect(() => useFileConflictChooserStore.getState().attach(), []);
  useEffect(() => tidyAfterDeletion(removeSceneAlbumCoversForPaths), []);
  return (
    <>
      <FileConflictDialog />
      <DeleteChooserDialog />
      <DeleteProgressModal />
    </>
  );
}
