/** In place of the name of an input: the page asks its user to share the screen with its sound. */
export const SHARED_SOUND = "";
