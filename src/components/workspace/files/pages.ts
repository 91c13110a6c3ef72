/** The pages of this room. The first screen names them without loading anything. */
export const filesHub = () => import("./hub/files-hub.tsx");
export const filesPage = () => import("./library/files-page.tsx");
export const railLibrary = () => import("./library/workspace-library.tsx");
