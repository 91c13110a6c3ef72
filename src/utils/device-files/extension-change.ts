const extensionOf = (name: string): string => {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
};

/** Whether a new name makes another kind of file of it. Folders have no kind, whatever their names end with. */
export const fileExtensionChange = (oldName: string, newName: string, isDir: boolean): boolean =>
  !isDir && extensionOf(oldName) !== extensionOf(newName);
