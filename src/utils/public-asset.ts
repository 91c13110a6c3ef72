/** The address of a static file of the pages. Pages can be loaded from any place, so nothing is addressed from a root. */
export const publicAsset = (path: string): string => `./${path.replace(/^\/+/, "")}`;
