import { completeStepUp, loginWithAuthProxy } from "#src/services/account/index.ts";
import { runWithAuthChallenge } from "./challenge.ts";

/** `identifier` in its normalised form. */
export async function signInWithPassword(identifier: string, password: string): Promise<void> {
  await runWithAuthChallenge({
    action: "password_login",
    identifier,
    operation: (pass) => loginWithAuthProxy(identifier, password, pass),
    afterStepUp: completeStepUp,
  });
}
