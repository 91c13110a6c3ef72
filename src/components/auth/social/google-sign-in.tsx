import { useState } from "react";
import { useTranslation } from "#src/i18n/auth.ts";
import {
  cancelGoogle,
  retryGoogleWithLink,
  signInWithGoogle,
  SocialAuthError,
} from "#src/services/account/social/index.ts";
import { isQuiet, type SignIn } from "../sign-in/use-sign-in.ts";
import { ProviderButton } from "./provider-button.tsx";
import { GoogleIcon } from "./provider-icons.tsx";
import { SocialMergeDialog } from "./social-merge-dialog.tsx";

type GoogleSignInProps = { signIn: SignIn; onSignedIn: (method: "google") => Promise<void> };

/** Signing in with Google, and merging with the account that has the same address. */
export function GoogleSignIn({ signIn, onSignedIn }: GoogleSignInProps) {
  const { t } = useTranslation("auth");
  const [merge, setMerge] = useState<SocialAuthError | null>(null);
  const isWaiting = signIn.work === "google";
  const say = (text: string) => signIn.setFault({ at: "all", text });

  const run = (authorize: () => Promise<void>, onFailure: (error: unknown) => void) => {
    const action = async () => {
      try {
        await authorize();
      } catch (error) {
        const isCancelled = error instanceof SocialAuthError && error.code === "GOOGLE_USER_CANCELLED";
        if (!isCancelled && !isQuiet(error)) onFailure(error);
        return;
      }
      await onSignedIn("google");
      setMerge(null);
    };
    void signIn.runLoginAction("google", action, cancelGoogle);
  };

  const start = () =>
    run(signInWithGoogle, (error) => {
      if (!(error instanceof SocialAuthError)) return say(t("errors.googleSignInFailed"));
      if (error.code === "ACCOUNT_LINKING_CONFLICT") setMerge(error);
      else say(error.message);
    });
  const confirmMerge = () =>
    run(
      () => retryGoogleWithLink(merge?.relatedUserId, merge?.socialEmail),
      (error) => {
        setMerge(null);
        say((error instanceof SocialAuthError && error.message) || t("errors.accountMergeFailed"));
      },
    );
  return (
    <>
      <ProviderButton
        icon={<GoogleIcon className="size-4" />}
        label={t("social.google")}
        waiting={t("social.waitingForBrowser")}
        isWaiting={isWaiting && !merge}
        onStart={start}
        onCancel={cancelGoogle}
      />
      <SocialMergeDialog
        open={merge !== null}
        socialEmail={merge?.socialEmail}
        relatedUserId={merge?.relatedUserId}
        loading={isWaiting}
        onConfirm={confirmMerge}
        onCancel={() => setMerge(null)}
      />
    </>
  );
}
