import { oneOf, optional, record, text, type ReadBy } from "#shared/readers.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import { AUTH_RETURN_SOURCES } from "#src/components/auth/return-sources.ts";
import type { SignInStart } from "#src/components/auth/sign-in/use-sign-in.ts";
import { safeWorkspaceRedirect } from "#src/utils/session/workspace-redirect.ts";

export const readWelcomeSearch = record({
  source: optional(oneOf(AUTH_RETURN_SOURCES.welcome)),
  region: optional(oneOf(...REGIONS)),
  method: optional(oneOf("phone", "email")),
  identifier: optional(text(320)),
  authMode: optional(oneOf("password", "code")),
  /** The page on which a session has ended. */
  redirectTo: optional(safeWorkspaceRedirect),
});
export type WelcomeSearch = ReadBy<typeof readWelcomeSearch>;

/** Only password recovery leads back to the password; everyone else begins with a code. */
export const startOf = ({ source, identifier = "", authMode }: WelcomeSearch): SignInStart => ({
  identifier,
  mode: source && authMode === "password" ? "password" : "code",
});
