import type { Feature } from "../host.ts";
import { serveCredentials } from "./credentials.ts";

export const credentials: Feature = ({ serve, folder, shell, settings, log }) =>
  serveCredentials(serve, { folder, settings, log, secrets: shell.native.secrets });
