import type { AiTokenBundle, VornTokenBundle } from "#shared/cloud-protocol.ts";
import { constant, filledText, finite, mapped, optional, or, record, text, type Reader } from "#shared/readers.ts";
import { type Standing, tokenStorage } from "#src/utils/session/index.ts";
import { setAiBundle } from "./ai-access.ts";
import { badAnswer } from "./auth-proxy-error.ts";

const aiTokenBundle: Reader<AiTokenBundle> = record({
  access_token: filledText(),
  token_type: or(constant("Bearer"), "Bearer" as const),
  expires_in: finite,
  // A renewal needn't bring another one: the one that was used then stays.
  refresh_token: or(text(), ""),
  refresh_token_expires_in: or(finite, 0),
  scope: or(text(), ""),
});

const vornTokenBundle: Reader<VornTokenBundle> = record({
  access_token: filledText(),
  refresh_token: filledText(),
  expires_in: finite,
  // Without both of its tokens it is as good as none.
  ai_cloud_token: optional(mapped(aiTokenBundle, (bundle) => (bundle.refresh_token ? bundle : undefined))),
});

const reading =
  <T>(reader: Reader<T>) =>
  (answer: unknown): T => {
    const bundle = reader(answer);
    if (!bundle) throw badAnswer("TOKENS_MISSING", "The answer holds no usable tokens");
    return bundle;
  };
export const readVornBundle = reading(vornTokenBundle);
export const readAiBundle = reading(aiTokenBundle);

/**
 * The tokens of a sign-in by an outside provider. Its code can't be exchanged again, so those for the AI services must
 * have come with it.
 */
export const completeBundle: Reader<VornTokenBundle> = mapped(vornTokenBundle, (bundle) =>
  bundle.expires_in > 0 && bundle.ai_cloud_token && bundle.ai_cloud_token.expires_in > 0 ? bundle : undefined,
);

/** `isSignIn` forgets the account that was signed in before. */
export function persistVornAuthBundle(bundle: VornTokenBundle, isSignIn = false): void {
  const { access_token, refresh_token, expires_in, ai_cloud_token } = bundle;
  tokenStorage.setTokens(access_token, refresh_token, "", expires_in, { resetUserMetadata: isSignIn });
  if (ai_cloud_token) setAiBundle(ai_cloud_token);
}

/** Stores a sign-in unless another one, a sign-out or another region came first. */
export function persistLoginBundle(bundle: VornTokenBundle, { check }: Standing): VornTokenBundle {
  check();
  persistVornAuthBundle(bundle, true);
  return bundle;
}
