/** Fixed when the pages are built. */
export const build: { version: string; revision: string } = import.meta.env.BUILD ?? {
  version: "0",
  revision: "unbuilt",
};
