import { type ChangeEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  authorizeHomeAssistant,
  discoverHomeAssistant,
  type HomeAssistantDiscoveryCandidate,
} from "#src/services/hardware/home-assistant-login.ts";
import {
  commissionHomeAssistantMatter,
  type HomeAssistantDevice,
  isValidHomeAssistantMatterCode,
  listHomeAssistantDevices,
  localServiceOf,
  syncHomeAssistantLocalService,
} from "#src/services/hardware/smart-home.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";
import { codeInPicture } from "#src/utils/qr-in-picture.ts";
import { ThingDialog } from "./thing-dialog.tsx";
import { PermissionRow } from "./thing-fields.tsx";
import { stepTrouble, useStep } from "./use-step.ts";

const MOST_LOOKS = 8;

const isLamp = ({ domain }: HomeAssistantDevice) => domain === "light";

type Props = { client: LocalServerClient; onChanged: () => void; onClose: () => void };

/** Home Assistant on the device itself: it takes in lamps and the like, and the user says which of them agents get. */
export function SmartHomeDialog({ client, onChanged, onClose }: Props) {
  const { t } = useTranslation("connections");
  const { busy, failure, run } = useStep<"look" | "find" | "sign-in" | "start" | "stop" | "add" | "scan" | "save">();
  const [bridge, setBridge] = useState<string>();
  const [devices, setDevices] = useState<HomeAssistantDevice[]>([]);
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  const [code, setCode] = useState("");
  const [isOutside, setOutside] = useState(false);
  const file = useRef<HTMLInputElement>(null);

  const sync = async () => {
    const id = await syncHomeAssistantLocalService(client);
    const found = (await listHomeAssistantDevices(client)).filter(({ bridge_id }) => bridge_id === id);
    setBridge(id);
    setOutside(false);
    setDevices(found);
    // What the user has chosen just now stays as it is, but for the lamps of another Home Assistant.
    const known = new Set(isOutside ? [] : devices.map(({ source_id }) => source_id));
    const used = found.flatMap((one) => (one.imported && !known.has(one.source_id) ? one.source_id : []));
    setChosen((before) => new Set([...(isOutside ? [] : before), ...used]));
  };
  // Whether it runs, only its answer tells.
  const [found, setFound] = useState<HomeAssistantDiscoveryCandidate[]>();
  const find = () => void run("find", async () => setFound(await discoverHomeAssistant(client)));
  const showOutside = (id: string, all: readonly HomeAssistantDevice[]) => {
    const lights = all.filter((one) => one.bridge_id === id && isLamp(one));
    setBridge(id);
    setDevices(lights);
    setChosen(new Set(lights.flatMap((one) => (one.imported ? one.source_id : []))));
    setOutside(true);
  };
  const signIn = (where: Parameters<typeof authorizeHomeAssistant>[1]) =>
    void run("sign-in", async (isCurrent) => {
      // Browsers open the page for the login only right after the press: nothing is waited for before.
      const before = listHomeAssistantDevices(client).catch(() => undefined);
      const told = await authorizeHomeAssistant(client, where);
      if (told === undefined || !isCurrent()) return;
      const named = told || ("bridge" in where ? where.bridge : undefined);
      if (named) await client.syncSmartHomeBridge(named);
      let all = await listHomeAssistantDevices(client);
      const known = await before;
      const isNew = (one: HomeAssistantDevice) => known?.every(({ bridge_id }) => bridge_id !== one.bridge_id);
      // A device that doesn't name its bridge takes the lamps in by itself, in its own time.
      const isKnown = () => named !== undefined || all.some(isNew);
      for (let look = 0; look < MOST_LOOKS && !isKnown(); look++) {
        await pause(1000);
        all = await listHomeAssistantDevices(client);
      }
      // Nothing is new when the user has signed in to the same one again.
      const same = found?.length === 1 ? all.find(isLamp) : undefined;
      const id = named ?? (all.find(isNew) ?? same)?.bridge_id;
      if (id === undefined) throw new Error("the device hasn't said which home assistant it is");
      showOutside(id, all);
    });
  const look = useEffectEvent(() =>
    run("look", () =>
      sync().catch(async () => {
        // The device runs none itself. One that runs elsewhere is known by its lamps, first of all by those that agents have.
        const all = await listHomeAssistantDevices(client);
        const known = all.find(({ imported }) => imported) ?? all.find(isLamp);
        if (known) showOutside(known.bridge_id, all);
      }),
    ),
  );
  useEffect(() => void look(), []);

  const turn = (isOn: boolean) =>
    void run(isOn ? "start" : "stop", async () => {
      const { status } = localServiceOf(await client.turnLocalSmartHome(isOn ? "start" : "stop"));
      if (isOn && status === "active") return sync();
      if (isOn) throw new Error(`home assistant is ${status}`);
      setBridge(undefined);
      setDevices([]);
      setChosen(new Set());
      return onChanged();
    });
  const add = () =>
    void run("add", async () => {
      await commissionHomeAssistantMatter(client, code);
      setCode("");
      await sync();
    });
  const scan = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const picture = target.files?.[0];
    target.value = "";
    if (!picture) return;
    void run("scan", async () => {
      const found = await codeInPicture(picture, isValidHomeAssistantMatterCode);
      if (!found) throw new Error("matter_qr_payload_invalid");
      setCode(found.trim());
    });
  };
  const save = () =>
    void run("save", async () => {
      if (bridge === undefined) return;
      await client.saveSmartHomeSelection(bridge, [...chosen]);
      onChanged();
      onClose();
    });
  const choose = (id: string, isWanted: boolean) =>
    setChosen((before) => new Set(isWanted ? [...before, id] : [...before].filter((one) => one !== id)));

  const isOn = bridge !== undefined;
  // Until agents have something of it, it may have been the wrong one.
  const mayBeAnother = !isOn || (isOutside && devices.every(({ imported }) => !imported));
  return (
    <ThingDialog
      title="Home Assistant"
      isBusy={busy !== undefined && busy !== "look"}
      trouble={failure && (failure.of === "scan" ? t("atHome.smartHome.noCode") : stepTrouble(failure))}
      submit={isOn ? { label: t("atHome.server.save"), isBusy: busy === "save", onSubmit: save } : undefined}
      onClose={onClose}
    >
      <PermissionRow
        title={t("atHome.smartHome.on")}
        description={t("atHome.smartHome.onNote")}
        checked={isOn && !isOutside}
        disabled={busy !== undefined}
        loading={busy === "start" || busy === "stop" || busy === "look"}
        onChange={turn}
      />
      {isOutside && bridge !== undefined && (
        <div className="flex items-center gap-3 text-small text-secondary">
          <p className="min-w-0 flex-1">{t("atHome.smartHome.elsewhere")}</p>
          <Button
            variant="outline"
            size="sm"
            busy={busy === "sign-in"}
            disabled={busy !== undefined}
            onClick={() => signIn({ bridge })}
          >
            {t("atHome.smartHome.renew")}
          </Button>
        </div>
      )}
      {mayBeAnother && (
        <div className="grid justify-items-start gap-2">
          <p className="text-small text-secondary">{t("atHome.smartHome.other")}</p>
          {found?.map(({ candidate_id: id, display_name: name, origin }) => (
            <Button
              key={id}
              variant="outline"
              busy={busy === "sign-in"}
              disabled={busy !== undefined}
              onClick={() => signIn({ origin })}
            >
              {t("atHome.smartHome.signIn", { name })}
            </Button>
          ))}
          {found?.length === 0 && <p className="text-footnote">{t("home.nothing")}</p>}
          {!found?.length && (
            <Button variant="outline" busy={busy === "find"} disabled={busy !== undefined} onClick={find}>
              {t("home.look")}
            </Button>
          )}
        </div>
      )}
      {isOn && (
        <>
          {devices.length > 0 && (
            <fieldset className="grid gap-2.5">
              <legend className="mb-1 text-footnote font-medium text-primary">{t("atHome.smartHome.which")}</legend>
              {devices.map(({ source_id: id, display_name: name }) => (
                <label key={id} className="flex cursor-pointer items-center gap-3 text-small text-primary">
                  <Checkbox checked={chosen.has(id)} onCheckedChange={(isWanted) => choose(id, isWanted === true)} />
                  <bdi className="truncate">{name}</bdi>
                </label>
              ))}
            </fieldset>
          )}
          {!isOutside && (
            <div className="flex items-end gap-2">
              <Field label={t("atHome.smartHome.code")} className="min-w-0 flex-1">
                {(control) => (
                  <Input
                    {...control}
                    value={code}
                    spellCheck={false}
                    autoComplete="off"
                    disabled={busy !== undefined}
                    onChange={({ target }) => setCode(target.value)}
                  />
                )}
              </Field>
              <Button variant="outline" busy={busy === "scan"} onClick={() => file.current?.click()}>
                {t("atHome.smartHome.scan")}
              </Button>
              <Button
                variant="outline"
                busy={busy === "add"}
                disabled={busy !== undefined || !isValidHomeAssistantMatterCode(code)}
                onClick={add}
              >
                {t("own.add")}
              </Button>
            </div>
          )}
          <input
            ref={file}
            type="file"
            accept="image/*"
            hidden
            aria-label={t("atHome.smartHome.scan")}
            onChange={scan}
          />
        </>
      )}
    </ThingDialog>
  );
}
