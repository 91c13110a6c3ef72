import { DEVICE_API_PORT } from "#shared/device-ports.ts";

/** While developing, a device can be told to listen elsewhere and to take one fixed token. */
const development = import.meta.env?.DEV ? import.meta.env : undefined;
const port = Number(development?.["VITE_DEVICE_PORT"]);

export const LOCAL_SERVER_PORT: number = Number.isSafeInteger(port) && port > 0 ? port : DEVICE_API_PORT;

export const DEVELOPMENT_DEVICE_TOKEN: string | undefined = development?.["VITE_DEVICE_TOKEN"];
