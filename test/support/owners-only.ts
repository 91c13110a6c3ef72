/** The rights of a file that is for its owner alone. Windows keeps them in another way, which Node doesn't tell. */
export const OWNERS_ONLY = process.platform === "win32" ? 0o666 : 0o600;
