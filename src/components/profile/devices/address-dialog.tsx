import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { LOCAL_SERVER_PORT } from "#src/constants/local-server.ts";
import { finite, record, text } from "#shared/readers.ts";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { type ManualTarget, parseDevLanTarget } from "./manual-address.ts";

const lastTarget = record({ host: text(253), port: finite });

function readLastTarget(): ManualTarget | undefined {
  const stored = storage.readObject(STORAGE_KEYS.lastDevIpTarget);
  return stored.kind === "ok" ? lastTarget(stored.value) : undefined;
}

type ForceLanModalProps = { onCancel: () => void; onConfirm: (target: ManualTarget) => void };

/** Leads to a device at an address that the user knows. */
export function ForceLanModal({ onCancel, onConfirm }: ForceLanModalProps) {
  const { t } = useTranslation(["deviceSettings", "common"]);
  const [last] = useState(readLastTarget);
  const [host, setHost] = useState(last?.host ?? "");
  const [port, setPort] = useState(String(last?.port ?? LOCAL_SERVER_PORT));
  const [isWrong, setWrong] = useState(false);
  const connect = () => {
    const target = parseDevLanTarget(host, port);
    setWrong(!target);
    if (!target) return;
    storage.keep(STORAGE_KEYS.lastDevIpTarget, target);
    onConfirm(target);
  };
  return (
    <Modal
      open
      onClose={onCancel}
      title={t("actions.connectByIp")}
      width="max-w-100"
      closable={false}
      footer={
        <>
          <Button variant="outline" onClick={onCancel}>
            {t("common:cancel")}
          </Button>
          <Button type="submit" form="device-address">
            {t("actions.connect")}
          </Button>
        </>
      }
    >
      <form
        id="device-address"
        noValidate
        className="grid gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          connect();
        }}
      >
        <p className="text-small text-secondary">{t("actions.connectByIpDesc")}</p>
        <Field label={t("actions.address")} error={isWrong && t("actions.invalidAddress")}>
          {(control) => (
            <Input
              {...control}
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is there for this field
              autoFocus
              autoCapitalize="off"
              autoCorrect="off"
              spellCheck={false}
              placeholder={t("actions.addressPlaceholder")}
              value={host}
              onChange={({ target }) => setHost(target.value)}
            />
          )}
        </Field>
        <Field label={t("actions.port")}>
          {(control) => (
            <Input
              {...control}
              inputMode="numeric"
              placeholder={String(LOCAL_SERVER_PORT)}
              value={port}
              onChange={({ target }) => setPort(target.value)}
            />
          )}
        </Field>
      </form>
    </Modal>
  );
}
