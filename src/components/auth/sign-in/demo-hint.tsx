import type { DemoAccount } from "#shared/demo-accounts.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/auth.ts";
import { normalizeCnPhone, normalizeEmail } from "#src/utils/account-identifiers.ts";
import { demoAccount } from "#src/utils/demo-account.ts";
import { getRegion } from "#src/utils/session/index.ts";

type HintProps = { text: string; fills: string; onFill: () => void };

const Hint = ({ text, fills, onFill }: HintProps) => (
  <p className="mt-8 text-footnote text-tertiary">
    {text}{" "}
    <Button variant="link" size="auto" className="text-footnote" onClick={onFill}>
      {fills}
    </Button>
  </p>
);

/** Lets a stranger into a simulated home: names its account, and fills it in. */
export function DemoAccountHint({ account, onFill }: { account: DemoAccount; onFill: () => void }) {
  const { t } = useTranslation("auth");
  return <Hint text={t("demo.account")} fills={account.identifier} onFill={onFill} />;
}

const isSame = (...identifiers: [string, string]) =>
  new Set(identifiers.map((typed) => normalizeCnPhone(normalizeEmail(typed)))).size === 1;

/** A simulated home sends no messages, so this says where the code is. */
export function DemoCodeHint({ identifier, onFill }: { identifier: string; onFill: (code: string) => void }) {
  const { t } = useTranslation("auth");
  const account = demoAccount(getRegion());
  if (!account) return null;
  if (isSame(identifier, account.identifier)) {
    return <Hint text={t("demo.code")} fills={account.code} onFill={() => onFill(account.code)} />;
  }
  return <p className="mt-8 text-footnote text-tertiary">{t("demo.otherCode")}</p>;
}
