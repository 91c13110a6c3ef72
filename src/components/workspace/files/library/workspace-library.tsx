import { ContextLibrary } from "./context-library.tsx";

/** The library in the rail. The page beside it stays. */
export const WorkspaceContextLibrary = () => <ContextLibrary railOnly />;
