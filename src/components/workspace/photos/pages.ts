/** The pages of this room. The first screen names them without loading anything. */
export const photosPage = () => import("./photos-page.tsx");
