import { NotBuiltYet } from "./not-built-yet.tsx";

/** Binds a device to the account, in windows that have no settings. It isn't built yet. */
export const ConnectDevicePage = NotBuiltYet;
