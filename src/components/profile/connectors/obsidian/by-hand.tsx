import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/obsidian.ts";
import { homeFolderOf } from "#src/services/devices/public-folder.ts";
import { changeFailureText, type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";
import { OBSIDIAN_PASSWORD } from "#src/stores/connectors/notes-on-device.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { usePublicFolder } from "./public-access.tsx";

const NO_MORE_PASSWORDS = 76_002;
/** Those that look alike on a phone are missing. */
const LETTERS = "abcdefghijkmnpqrstuvwxyz23456789";

/** Four groups, which can be typed on a phone. */
const newPassword = (): string =>
  Array.from(crypto.getRandomValues(new Uint8Array(20)), (byte, at) =>
    (at && at % 5 === 0 ? "-" : "").concat(LETTERS[byte % LETTERS.length] ?? ""),
  ).join("");

type Props = { client: LocalServerClient; device: string; isOn: boolean; onChanged: () => Promise<unknown> };

/** For Obsidian on a phone or another computer, which nobody can connect from here: what has to be typed in there. */
export function ByHand({ client, device, isOn, onChanged }: Props) {
  const { t } = useTranslation("obsidian");
  const { value: outside } = usePublicFolder(client);
  const { value: home } = useLoaded(`folder at home of ${client.deviceSn}`, async () => homeFolderOf(client));
  const [name, setName] = useState("");
  /** Shown once; nobody can read it again. */
  const [password, setPassword] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();
  const make = async () => {
    setBusy(true);
    setFailure(undefined);
    const made = newPassword();
    try {
      if (!isOn) await client.setDavState(true);
      const label = OBSIDIAN_PASSWORD + (name.trim() || t("byHand.unnamed"));
      await client.createDavCredential(label, made, { purpose: "obsidian" });
      setPassword(made);
      setName("");
    } catch (error) {
      const isFull = error instanceof LocalServerError && error.code === NO_MORE_PASSWORDS;
      setFailure(isFull ? t("trouble.limit", { device }) : changeFailureText(error, t("folder.failed")));
    }
    // One whose answer was lost stands in the list, where it can be removed.
    await onChanged();
    setBusy(false);
  };
  const address = outside?.isOn ? outside.address : "";
  return (
    <InfoPanel title={t("byHand.title")}>
      {password === undefined ? (
        <form
          className="flex flex-col gap-3 py-3"
          onSubmit={(event) => {
            event.preventDefault();
            void make();
          }}
        >
          <p className="text-small text-secondary">{t("byHand.text", { device })}</p>
          <Field label={t("byHand.name")} error={failure}>
            {(control) => (
              <Input
                {...control}
                value={name}
                maxLength={80}
                placeholder={t("byHand.unnamed")}
                autoComplete="off"
                onChange={({ target }) => setName(target.value)}
              />
            )}
          </Field>
          <Button type="submit" variant="outline" className="self-start" busy={isBusy}>
            {t("byHand.make")}
          </Button>
        </form>
      ) : (
        <>
          {home && <Detail label={t("byHand.atHome")} value={home} />}
          {address && <Detail label={t("byHand.anywhere")} value={address} />}
          <Detail label={t("byHand.user")} value="sync" />
          <Detail label={t("byHand.password")} value={password} note={t("byHand.once")} />
          <Button variant="outline" className="my-3" onClick={() => setPassword(undefined)}>
            {t("byHand.done")}
          </Button>
        </>
      )}
    </InfoPanel>
  );
}

function Detail({ label, value, note }: { label: string; value: string; note?: string }) {
  const { t } = useTranslation(["obsidian", "common"]);
  const [told, setTold] = useState<"copied" | "notCopied">();
  const copy = async () => setTold((await copyTextToClipboard(value)) ? "copied" : "notCopied");
  return (
    <ProfileSettingRow
      label={label}
      description={
        <>
          <bdi className="font-mono wrap-anywhere text-primary select-all">{value}</bdi>
          {note && <span className="block">{note}</span>}
        </>
      }
      control={
        <GhostButton aria-label={t("byHand.copy", { what: label })} onClick={() => void copy()}>
          {t(told === "notCopied" ? "byHand.notCopied" : told ? "common:copied" : "common:copy")}
        </GhostButton>
      }
    />
  );
}
