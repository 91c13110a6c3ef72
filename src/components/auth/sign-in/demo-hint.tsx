import { useTranslation } from "#src/i18n/index.ts";
import { Button } from "#src/components/ui/button.tsx";
import type { DemoAccount } from "#shared/demo-accounts.ts";
import { normalizeCnPhone, normalizeEmail } from "#src/utils/account-identifiers.ts";
import type { SignIn } from "./use-sign-in.ts";

type DemoHintProps = { signIn: SignIn; account: DemoAccount; onFilled: () => void };

const isSame = (...identifiers: [string, string]) =>
  new Set(identifiers.map((typed) => normalizeCnPhone(normalizeEmail(typed)))).size === 1;

/** Lets a stranger into a simulated home: says what the current step needs, and fills it in. */
export function DemoHint({ signIn, account, onFilled }: DemoHintProps) {
  const { t } = useTranslation("auth");
  const entersCode = signIn.sentTo !== undefined;
  if (entersCode && !isSame(signIn.identifier, account.identifier)) {
    return <p className="mt-8 text-footnote text-tertiary">{t("demo.otherCode")}</p>;
  }
  const fill = () => {
    if (entersCode) {
      signIn.setCode(account.code);
      void signIn.verifyCode(account.code);
      return;
    }
    signIn.setIdentifier(account.identifier);
    signIn.setPassword(account.password);
    onFilled();
  };
  return (
    <p className="mt-8 text-footnote text-tertiary">
      {t(entersCode ? "demo.code" : "demo.account")}{" "}
      <Button variant="link" size="auto" className="text-footnote" onClick={fill}>
        {entersCode ? account.code : account.identifier}
      </Button>
    </p>
  );
}
