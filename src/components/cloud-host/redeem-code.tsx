import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Input } from "#src/components/ui/input.tsx";
import { useTranslation } from "#src/i18n/rental.ts";
import { isApiError } from "#src/services/account/index.ts";
import { type CloudHostSpec, redeemCloudHostCode, verifyCloudHostCode } from "#src/services/cloud-hosts/set-up.ts";

type Failure = "codeWrong" | "codeUsed" | "redeemFailed";

const failureOf = (error: unknown): Failure => {
  if (!isApiError(error) || error.status >= 500) return "redeemFailed";
  return error.status === 409 ? "codeUsed" : "codeWrong";
};

/** A code gives a device for a month. It is checked first, and used only when the user says so. */
export function RedeemCode({ onRedeemed }: { onRedeemed: () => void }) {
  const { t } = useTranslation("rental");
  const [code, setCode] = useState("");
  const [spec, setSpec] = useState<CloudHostSpec>();
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<Failure>();
  const typed = code.replaceAll(/[\s-]/g, "").toUpperCase();
  const work = async (task: () => Promise<void>) => {
    setBusy(true);
    setFailure(undefined);
    try {
      await task();
    } catch (error) {
      setFailure(failureOf(error));
    }
    setBusy(false);
  };
  const go = () =>
    work(async () => {
      if (!spec) return setSpec(await verifyCloudHostCode(typed));
      await redeemCloudHostCode(typed);
      onRedeemed();
    });
  return (
    <form
      className="grid max-w-90 gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        if (!busy && typed && spec?.inStock !== false) void go();
      }}
    >
      <label className="grid gap-1.5 text-small">
        {t("code")}
        <Input
          value={code}
          autoComplete="off"
          spellCheck={false}
          aria-describedby="rental-code-hint"
          aria-invalid={failure === "codeWrong" || undefined}
          onChange={({ target }) => {
            setCode(target.value);
            setSpec(undefined);
            setFailure(undefined);
          }}
        />
      </label>
      <p
        id="rental-code-hint"
        role="status"
        className={failure ? "text-footnote text-error" : "text-footnote text-secondary"}
      >
        {failure
          ? t(failure)
          : spec
            ? t(spec.inStock ? "codeGives" : "soldOut", { device: spec.displayName })
            : t("codeHint")}
      </p>
      <Button type="submit" className="justify-self-start" busy={busy} disabled={!typed || spec?.inStock === false}>
        {t(spec ? "redeem" : "check")}
      </Button>
    </form>
  );
}
