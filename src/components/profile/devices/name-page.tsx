import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import { bindingOf, deviceBindingName } from "#src/services/devices/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { deviceNameSession } from "#src/stores/relay/name-sync.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { Step } from "../account/change/step.tsx";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { usePageGuard } from "../settings/use-page-guard.ts";
import { DeviceSubPage, useDeviceOfPage } from "./device-sub-page.tsx";

const LONGEST_NAME = 80;

/** What the device is called, here, in the cloud and by itself. */
export const DeviceNamePage = () => <DeviceSubPage>{(client) => <NameForm client={client} />}</DeviceSubPage>;

function NameForm({ client }: { client: LocalServerClient }) {
  const { t } = useTranslation("deviceSettings");
  const { gotoSection } = useSettingsNav();
  const { deviceSn } = useDeviceOfPage();
  const own = useRelayStore(({ devices }) => bindingOf(devices, deviceSn));
  const current = (own && deviceBindingName(own)) ?? "";
  const [typed, setTyped] = useState<string>();
  const [busy, setBusy] = useState(false);
  const [problem, setProblem] = useState("");
  const name = (typed ?? current).trim();
  const dirty = name !== current;
  const leave = usePageGuard({ dirty });
  const back = () => gotoSection("device", { deviceId: deviceSn });
  const save = async () => {
    const binding = bindingOf(useRelayStore.getState().devices, deviceSn);
    if (busy || !binding) return;
    if (!name) return setProblem(t("name.empty"));
    if (!dirty) return back();
    setBusy(true);
    setProblem("");
    try {
      await deviceNameSession(binding, client).rename(name);
      leave(back);
    } catch (error) {
      console.warn("[device-detail] rename failed:", error);
      setProblem(t("name.failed"));
    }
    setBusy(false);
  };
  return (
    <Step
      onSubmit={() => void save()}
      actions={
        <Button type="submit" busy={busy}>
          {t("name.save")}
        </Button>
      }
    >
      <Field label={t("name.label")} error={problem}>
        {(control) => (
          <Input
            {...control}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the page is there for this field
            autoFocus
            dir="auto"
            maxLength={LONGEST_NAME}
            value={typed ?? current}
            onChange={({ target }) => setTyped(target.value)}
          />
        )}
      </Field>
    </Step>
  );
}
