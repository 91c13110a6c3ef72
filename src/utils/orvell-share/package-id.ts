/** Whether the text can name a package of the template store. It becomes part of addresses. */
export const isValidOrvellSharePackageId = (id: string): boolean => /^[A-Za-z0-9][\w.-]{0,127}$/.test(id);
