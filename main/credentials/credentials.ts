import { join } from "node:path";
import type { Secrets } from "#platform/services.ts";
import type { Log } from "#platform/shell.ts";
import { credentialCalls, type CredentialKey } from "#shared/bridge/credential-calls.ts";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import type { Serve } from "../bridge/serve.ts";
import { CredentialStore } from "./credential-store.ts";
import { secretsWithKeyFile } from "./key-file.ts";

type Surroundings = {
  /** Holds the application's data of this user. */
  folder: string;
  /** The system's key store; undefined where there is none. */
  secrets: Secrets | undefined;
  settings: Readonly<Record<string, string | undefined>>;
  log: Log;
};

/** Keeps the pages' credentials. Each change reaches all windows. */
export function serveCredentials(serve: Serve, around: Surroundings): void {
  const store = new CredentialStore(join(around.folder, "credentials.json"), secretsFor(around), around.log);
  const { onChanged } = serve(credentialCalls, {
    get: (key) => store.get(key),
    set: (key, value) => told(key, store.set(key, value)),
    delete: (key) => told(key, store.delete(key)),
  });
  const told = (key: CredentialKey, kept: boolean) => {
    onChanged(key);
    return kept;
  };
}

function secretsFor({ secrets, settings, folder, log }: Surroundings): Secrets | undefined {
  if (secrets) return secrets;
  if (settings[SIMULATED_HOME_SETTING] !== "1") {
    log("warning", "[auth-credentials] this computer has no key store: a sign-in ends with the application");
    return undefined;
  }
  log("warning", "[auth-credentials] no key store: a key file beside them locks the simulated home's credentials");
  return secretsWithKeyFile(join(folder, "credentials.key"), log);
}
