import { FIRMWARE_PORT } from "#shared/firmware-address.ts";

/** The port of a device's API, as the device itself sees it. */
export const DEVICE_API_PORT = 9090;
/** The services of a device that tunnels may lead to. */
export const TUNNELLED_PORTS: ReadonlySet<number> = new Set([DEVICE_API_PORT, FIRMWARE_PORT]);
