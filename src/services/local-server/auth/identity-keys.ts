import { BoundedMap } from "#shared/bounded-map.ts";
import { snKey } from "#shared/device-serial.ts";

const keys = new BoundedMap<string, string>(1000);

/** With which a device proves who it is, as the account's list has it. A list without one takes none away. */
export function expectIdentity(deviceSn: string, key: string | undefined): void {
  if (key) keys.set(snKey(deviceSn), key);
}

export const identityKeyOf = (deviceSn: string): string | undefined => keys.get(snKey(deviceSn));
