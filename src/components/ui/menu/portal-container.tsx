import { createContext, useContext } from "react";

const DropdownPortalContainerContext = createContext<HTMLElement | null>(null);
/** Lets a surface draw the menus opened inside it within itself. */
export const DropdownPortalContainerProvider = DropdownPortalContainerContext.Provider;

const DropdownFocusScopeContext = createContext<string | undefined>(undefined);
/** Lets a surface with a focus region of its own claim the menus opened inside it. */
export const DropdownFocusScopeProvider = DropdownFocusScopeContext.Provider;

/** The surface that draws the menus of this place (none: the overlay root), and whose focus region they belong to. */
export const useMenuHome = () => ({
  container: useContext(DropdownPortalContainerContext),
  focusScope: useContext(DropdownFocusScopeContext),
});
