import { Check, Copy, ExternalLink } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useStore } from "zustand";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { openHostedAuthorization } from "#src/services/im-channel/open-authorization.ts";
import { WhatsAppSetup, type WhatsAppTarget } from "#src/stores/im-channel/whatsapp.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { plainTyped } from "#src/utils/plain-typed.ts";
import { SuccessMark } from "./scan/success-mark.tsx";
import { SecretField } from "./secret-field.tsx";
import { IMChannelSetupDialog } from "./setup-dialog.tsx";
import { StepFailure } from "./step-failure.tsx";

const STEPS = ["keys", "console", "owner", "done"] as const;
const CONSOLE = "https://developers.facebook.com/apps";

/** Connects an agent to WhatsApp, with values that go to Meta's console and come from there. */
export function WhatsAppCloudWizard({ target, onClose }: { target: WhatsAppTarget; onClose: () => void }) {
  const { t } = useTranslation("imChannel");
  const [setup] = useState(() => new WhatsAppSetup(target));
  useEffect(() => setup.enter(), [setup]);
  const view = useStore(setup.view);
  const { step, status, isBusy } = view;
  const agent = target.agentName;
  const alert = <StepFailure view={view} />;
  return (
    <IMChannelSetupDialog
      title={t("keys.title", { platform: t("platform.name.whatsapp_cloud") })}
      steps={STEPS.map((id) => ({ id, label: t(`whatsApp.step.${id}`) }))}
      currentStep={STEPS.indexOf(step) + 1}
      onClose={onClose}
    >
      {step === "keys" && <Keys setup={setup} alert={alert} />}
      {step === "console" && <AtMeta setup={setup} alert={alert} />}
      {step === "owner" && (
        <>
          <p className="text-small text-secondary">
            {t("whatsApp.owner", { agent, number: `+${status?.phone_number ?? ""}` })}
          </p>
          {alert}
          <div className="mt-4 flex justify-end">
            <PageButton address={`https://wa.me/${status?.phone_number ?? ""}`} label={t("whatsApp.write")} isMain />
          </div>
        </>
      )}
      {step === "done" && (
        <div role="status" className="flex flex-col items-center gap-4 py-3 text-center">
          <SuccessMark />
          <p className="text-small text-primary">{t("whatsApp.done", { agent })}</p>
          <Button className="w-full" disabled={isBusy} onClick={onClose}>
            {t("scan.done")}
          </Button>
        </div>
      )}
    </IMChannelSetupDialog>
  );
}

type StepProps = { setup: WhatsAppSetup; alert: ReactNode };

/** What is typed stands only here, until the device has taken it. */
function Keys({ setup, alert }: StepProps) {
  const { t } = useTranslation("imChannel");
  const { isBusy, status } = useStore(setup.view);
  const [phoneId, setPhoneId] = useState(status?.channel.app_id ?? setup.target.channel?.app_id ?? "");
  const [token, setToken] = useState("");
  const [secret, setSecret] = useState("");
  const [isChecked, setChecked] = useState(false);
  const required = (value: string) => (isChecked && !value.trim() ? t("whatsApp.required") : undefined);
  const phoneNumberId = plainTyped(phoneId);
  const isNumber = /^\d+$/.test(phoneNumberId);
  return (
    <form
      autoComplete="off"
      onSubmit={(event) => {
        event.preventDefault();
        setChecked(true);
        if (!isNumber || !token.trim() || !secret.trim()) return;
        void setup.save({
          phone_number_id: phoneNumberId,
          access_token: token.trim(),
          app_secret: secret.trim(),
        });
      }}
    >
      <p className="text-small text-secondary">{t("whatsApp.intro")}</p>
      <p className="mt-2 text-small text-secondary">{t("whatsApp.where")}</p>
      <Field
        label={t("whatsApp.phoneId")}
        error={required(phoneId) ?? (isChecked && !isNumber ? t("whatsApp.digits") : undefined)}
        className="mt-3"
      >
        {(control) => (
          <Input
            {...control}
            value={phoneId}
            inputMode="numeric"
            autoComplete="off"
            onChange={({ target }) => setPhoneId(target.value)}
          />
        )}
      </Field>
      <SecretField label={t("whatsApp.accessToken")} error={required(token)} value={token} onChange={setToken} />
      <SecretField label={t("whatsApp.appSecret")} error={required(secret)} value={secret} onChange={setSecret} />
      {alert}
      <div className="mt-4 flex flex-wrap justify-between gap-2">
        <PageButton address={CONSOLE} label={t("whatsApp.openMeta")} />
        <Button type="submit" busy={isBusy}>
          {t("whatsApp.save")}
        </Button>
      </div>
    </form>
  );
}

function AtMeta({ setup, alert }: StepProps) {
  const { t } = useTranslation("imChannel");
  const { status, isBusy } = useStore(setup.view);
  const { callback_url: callback, verify_token: verifyToken } = status ?? {};
  return (
    <>
      {callback && verifyToken ? (
        <>
          <p className="text-small text-secondary">{t("whatsApp.webhook")}</p>
          <WhatsAppCopyField label={t("whatsApp.callback")} value={callback} />
          <WhatsAppCopyField label={t("whatsApp.verifyToken")} value={verifyToken} secret />
          <p role="status" className="mt-4 flex items-center gap-3 text-small text-secondary">
            <Mark state="working" />
            {t("whatsApp.waitsMeta")}
          </p>
        </>
      ) : (
        <p className="text-small text-secondary">{t("whatsApp.noAddress")}</p>
      )}
      {alert}
      <div className="mt-4 flex flex-wrap justify-end gap-2">
        <Button variant="outline" disabled={isBusy} onClick={setup.changeKeys}>
          {t("whatsApp.otherKeys")}
        </Button>
        {callback ? (
          <PageButton address={CONSOLE} label={t("whatsApp.openMeta")} isMain />
        ) : (
          <Button busy={isBusy} onClick={() => void setup.goOn()}>
            {t("whatsApp.retryAddress")}
          </Button>
        )}
      </div>
    </>
  );
}

type CopyFieldProps = { label: string; value: string; secret?: boolean };

/** A value that the user carries elsewhere. */
function WhatsAppCopyField({ label, value, secret = false }: CopyFieldProps) {
  const { t } = useTranslation("imChannel");
  const [copied, setCopied] = useState<boolean>();
  return (
    <Field label={label} error={copied === false ? t("whatsApp.notCopied") : undefined} className="mt-3">
      {(control) => (
        <div className="flex gap-2">
          <Input {...control} readOnly type={secret ? "password" : "text"} value={value} autoComplete="off" />
          <Button
            variant="outline"
            className="h-10"
            aria-label={t("whatsApp.copyField", { field: label })}
            onClick={() => void copyTextToClipboard(value).then(setCopied)}
          >
            {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
            {t(copied ? "whatsApp.copied" : "whatsApp.copy")}
          </Button>
        </div>
      )}
    </Field>
  );
}

type PageButtonProps = { address: string; label: string; isMain?: boolean };

function PageButton({ address, label, isMain = false }: PageButtonProps) {
  const { t } = useTranslation("imChannel");
  const [isBlocked, setBlocked] = useState(false);
  return (
    <div className="flex flex-col items-end gap-1">
      <Button
        variant={isMain ? "default" : "outline"}
        onClick={() => void openHostedAuthorization(address).then((isOpen) => setBlocked(!isOpen))}
      >
        <ExternalLink aria-hidden />
        {label}
      </Button>
      {isBlocked && (
        <span role="alert" className="text-footnote text-error">
          {t("hosted.notOpened")}
        </span>
      )}
    </div>
  );
}
