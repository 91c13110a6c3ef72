import { createContext, useContext } from "react";

/** Opens a file of the device in the nearest preview. */
export type FilePreviewOpener = {
  openFilePreview: (path: string, meta?: { filename?: string; size?: number }) => void;
};

const FilePreviewContext = createContext<FilePreviewOpener | undefined>(undefined);
export const FilePreviewProvider = FilePreviewContext.Provider;

/** Nothing where no preview is near: files are then named, not opened. */
export const useFilePreview = (): FilePreviewOpener | undefined => useContext(FilePreviewContext);
