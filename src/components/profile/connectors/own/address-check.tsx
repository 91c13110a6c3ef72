import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import type { CustomConnectionFormState } from "#src/services/connectors/custom/form.ts";
import { isPlainHttp } from "#src/services/connectors/custom/payload.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { diagnoseCustomConnectionURL, type UrlDiagnosis } from "#src/stores/connectors/custom/device.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";
import { agreesToPlainHttp } from "./plain-http.ts";
import { failureOf } from "./use-connection-form.ts";

type Told = { about: string; found?: UrlDiagnosis; failure?: string };

/** Lets the device try an address before anything else is filled in. */
export function AddressCheck({ form }: { form: CustomConnectionFormState }) {
  const { t } = useTranslation("connections");
  const confirm = useConfirm();
  const deviceSn = useConnectionStore(({ targetSn }) => targetSn);
  const [isBusy, setBusy] = useState(false);
  const [told, setTold] = useState<Told>();
  const isMcp = form.kind === "custom_mcp";
  const address = (isMcp ? form.url : form.base_url).trim();
  const device = deviceNameOf(deviceSn);
  /** What is said belongs to this address, and to this device. */
  const about = JSON.stringify([deviceSn, address, isMcp || form.endpoint_path.trim()]);
  const check = async () => {
    const isSure = !isPlainHttp(address) || (await agreesToPlainHttp(confirm, address));
    if (!isSure) return;
    setBusy(true);
    setTold(undefined);
    try {
      const found = await diagnoseCustomConnectionURL(form);
      setTold({ about, found });
    } catch (error) {
      setTold({ about, failure: failureOf(error, t("own.check.failed")) });
    }
    setBusy(false);
  };
  const { found, failure } = told?.about === about ? told : {};
  const status = found?.status_code;
  const isGood = found?.valid === true && found.reachable;
  const sentence =
    found &&
    (!found.valid
      ? t("own.check.rejected")
      : !found.reachable
        ? t("own.check.unreachable", { device })
        : status === undefined
          ? t("own.check.reachable", { device })
          : t("own.check.answers", { device, status }));
  const more = [found?.message, ...(found?.hints ?? [])].flatMap((one) => (one ? redactConnectorSecretText(one) : []));
  return (
    <div className="flex flex-wrap items-start gap-x-3 gap-y-1">
      <Button variant="outline" size="sm" busy={isBusy} disabled={!address} onClick={() => void check()}>
        {t("own.check.action")}
      </Button>
      {(sentence ?? failure) && (
        <div role="status" className="min-w-40 flex-1 pt-1 text-footnote">
          <p className={isGood ? "text-success" : "text-warning"}>{sentence ?? failure}</p>
          {more.map((line) => (
            <p key={line} className="wrap-anywhere text-tertiary">
              <bdi>{line}</bdi>
            </p>
          ))}
        </div>
      )}
    </div>
  );
}
