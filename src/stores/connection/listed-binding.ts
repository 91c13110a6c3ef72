import type { DeviceBinding } from "#src/services/devices/index.ts";

/** What the account's list says of a device by now: it may have got another address since it was connected. */
export const listedBinding: { of: (deviceSn: string) => DeviceBinding | undefined } = { of: () => undefined };
